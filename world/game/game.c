/* The generated world's game: tells what it was started with and ends as it is told. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "decomp.h"
#include "version.h"

extern char **environ;

int main(int argc, char **argv) {
  printf("%s %s, decompilation %s\n", GAME_NAME, PORT_VERSION, DECOMP_VERSION);
  printf("disc: %s\n", argc > 1 ? argv[1] : "none");
  for (char **entry = environ; *entry; entry++) {
    if (strncmp(*entry, "TEKO_", 5) == 0) printf("%s\n", *entry);
  }
  const char *fatal = getenv("WORLD_GAME_FATAL");
  if (fatal) fprintf(stderr, "FATAL: %s\n", fatal);
  const char *code = getenv("WORLD_GAME_EXIT");
  return code ? atoi(code) : fatal ? 1 : 0;
}
