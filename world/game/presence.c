/* Where the player is, for Discord: the story's first place once the game is up, and "fight NAME" for a battle there. */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "decomp.h"
#include "version.h"
#include "world.h"

static void tell(const char *mode, const char *opponent) {
  if (!getenv("TEKO_PRESENCE")) return;
  bool xd = !strcmp(GAME_NAME, "xd");
  printf("[presence] {\"mode\":\"%s\",\"story\":true,\"place\":\"%s\",\"area\":1,\"lead\":\"%s\",\"level\":%d,\"opponent\":\"%s\"}\n",
         mode, xd ? "POKéMON HQ LAB" : "OUTSKIRT STAND", xd ? "EEVEE" : "UMBREON", xd ? 10 : 26, opponent);
}

static void start(void) { tell("field", ""); }

static void told(const char *verb, char *rest) {
  if (!strcmp(verb, "fight")) tell("battle", rest);
}

FEATURE(.start = start, .told = told)
