/* A small host of the library: scores recorded sounds and tells which state of the model fits each
 * of them best.
 *
 *     score_sounds MODEL SOUNDS
 *
 * SOUNDS is a text file. Its first line names the sounds that the model knows, in the order of the
 * model's states. Each further line is one frame: the name of its sound and 24 feature values. */
#include <stdint.h>
#include <stdio.h>
#include <string.h>

#include "tessal/tessal.h"

enum {
  FEATURES = 24,
  FEATURE_BYTES = FEATURES + 1, /* behind the features stands the flag "don't adapt" */
  MAX_SOUNDS = 16,
  FIRST_STATE = 1, /* state 0 stands for all sounds together */
  MAX_PATH_LENGTH = 4096,
  NOT_FILLED = 0x7FFF
};

typedef struct {
  char name[16];
  unsigned frames;
  unsigned recognised;
  unsigned long long totals[MAX_SOUNDS]; /* of its frames' scores, for each state */
} Sound;

static int ReadNames(FILE* file, Sound* sounds) {
  char line[256];
  int count = 0;
  if (fgets(line, sizeof line, file) == NULL) return 0;
  for (char* name = strtok(line, " \r\n"); name != NULL && count < MAX_SOUNDS;
       name = strtok(NULL, " \r\n")) {
    snprintf(sounds[count++].name, sizeof sounds->name, "%s", name);
  }
  return count;
}

/* The next frame: the number of its sound, or -1 at the end. */
static int ReadFrame(FILE* file, const Sound* sounds, int count, uint8_t* features) {
  char name[16];
  int sound = 0;
  if (fscanf(file, "%15s", name) != 1) return -1;
  while (sound < count && strcmp(name, sounds[sound].name) != 0) sound++;
  for (int i = 0; i < FEATURES; i++) {
    unsigned value;
    if (fscanf(file, "%u", &value) != 1) return -1;
    features[i] = (uint8_t)value;
  }
  return sound < count ? sound : -1;
}

/* Has the library score one frame. Returns its code, 0 for success. */
static uint32_t ScoreFrame(DistanceComputation* handle, uint32_t frame, const uint8_t* features,
                           uint16_t* scores) {
  uint32_t status;
  uint32_t code = distance_computation_setfeature(handle, 1, frame, features);
  if (code == 0) code = distance_computation_computescores(handle, 1, frame, 0, 0);
  for (int s = 0; s < DISTANCE_COMPUTATION_MAX_STATES; s++) scores[s] = NOT_FILLED;
  if (code == 0) code = distance_computation_fillscores(handle, scores, &status);
  return code;
}

static int BestState(const uint16_t* scores, int count) {
  int best = 0;
  for (int s = 1; s < count; s++) {
    if (scores[s] < scores[best]) best = s;
  }
  return best;
}

static void PrintTable(const Sound* sounds, int count) {
  unsigned frames = 0, recognised = 0;
  printf(
      "Average scores of the frames of each sound (rows) in each state of the model\n"
      "(columns), from 0, a perfect fit, to 1020. The state that fits best is marked.\n\n%8s",
      "");
  for (int s = 0; s < count; s++) printf("%7s ", sounds[s].name);
  printf("\n");
  for (int i = 0; i < count; i++) {
    uint16_t average[MAX_SOUNDS];
    if (sounds[i].frames == 0) continue;
    for (int s = 0; s < count; s++) average[s] = (uint16_t)(sounds[i].totals[s] / sounds[i].frames);
    printf("%8s", sounds[i].name);
    for (int s = 0; s < count; s++) {
      printf("%7u%c", average[s], s == BestState(average, count) ? '*' : ' ');
    }
    printf("\n");
    frames += sounds[i].frames;
    recognised += sounds[i].recognised;
  }
  printf("\nThe right state fitted best in %u of %u frames: %.1f %%\n", recognised, frames,
         frames == 0 ? 0.0 : 100.0 * recognised / frames);
}

int main(int argc, char** argv) {
  static Sound sounds[MAX_SOUNDS];
  uint8_t features[FEATURE_BYTES] = {0};
  /* The model may have other states than the sounds: there must be room for any number. */
  static uint16_t scores[DISTANCE_COMPUTATION_MAX_STATES];
  char model[MAX_PATH_LENGTH];
  DistanceComputation* handle;
  FILE* file;
  int count, sound;
  uint32_t code;

  if (argc != 3) {
    fprintf(stderr, "usage: score_sounds MODEL SOUNDS\n");
    return 2;
  }
  file = fopen(argv[2], "r");
  if (file == NULL) {
    fprintf(stderr, "score_sounds: can't open %s\n", argv[2]);
    return 1;
  }
  count = ReadNames(file, sounds);

  /* A name that doesn't begin with ASCII could be taken for something else than a path (tessal.h):
   * not so behind a folder. */
  snprintf(model, sizeof model, "%s%s", (unsigned char)argv[1][0] < 0x80 ? "" : "./", argv[1]);
  code = distance_computation_create2(model, FEATURE_BYTES, 0, FIRST_STATE, NULL, 0, &handle);
  if (code != 0) {
    fprintf(stderr, "score_sounds: can't use the model %s (code 0x%x)\n", argv[1], (unsigned)code);
    fclose(file);
    return 1;
  }
  for (uint32_t frame = 0; (sound = ReadFrame(file, sounds, count, features)) >= 0; frame++) {
    code = ScoreFrame(handle, frame % 1000, features, scores);
    if (code != 0) break;
    for (int s = 0; s < count; s++) sounds[sound].totals[s] += scores[FIRST_STATE + s];
    sounds[sound].frames++;
    if (BestState(scores + FIRST_STATE, count) == sound) sounds[sound].recognised++;
  }
  fclose(file);
  if (code == 0) {
    code = distance_computation_close(handle);
  } else {
    distance_computation_close(handle);
  }
  if (code != 0) {
    fprintf(stderr, "score_sounds: failed with code 0x%x\n", (unsigned)code);
    return 1;
  }
  PrintTable(sounds, count);
  return 0;
}
