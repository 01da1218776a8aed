#include "tessal/tessal.h"
