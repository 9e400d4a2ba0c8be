/* The generated world's game: tells what it was started with, then does as it is told. */
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include "decomp.h"
#include "version.h"
#include "world.h"

extern char **environ;

struct feature *features;
const char *disc_image;

void add_feature(struct feature *feature) {
  feature->next = features;
  features = feature;
}

void fail(const char *reason) {
  fprintf(stderr, "FATAL: %s\n", reason);
  exit(1);
}

static void write_settings(const char *json) {
  const char *file = getenv("TEKO_SETTINGS_SAVE");
  char fresh[4096];
  if (!file) return;
  snprintf(fresh, sizeof fresh, "%s.new", file);
  FILE *out = fopen(fresh, "w");
  if (!out) fail("the settings can't be written");
  fputs(json, out);
  fclose(out);
  rename(fresh, file);
}

static void leave(int code) {
  card_check();
  exit(code);
}

static void command(char *line) {
  char *rest = strchr(line, ' ');
  if (rest) *rest++ = 0;
  else rest = "";
  if (!strcmp(line, "say")) puts(rest);
  else if (!strcmp(line, "presence")) printf("[presence] %s\n", rest);
  else if (!strcmp(line, "settings")) write_settings(rest);
  else if (!strcmp(line, "save") && *rest) card_save(rest);
  else if (!strcmp(line, "send")) link_send(rest);
  else if (!strcmp(line, "unlink")) link_drop();
  else if (!strcmp(line, "wait")) for (int left = atoi(rest); left > 0; left -= 10) link_wait(10);
  else if (!strcmp(line, "exit")) leave(atoi(rest));
  else if (!strcmp(line, "fatal")) fail(rest);
  else if (!strcmp(line, "signal")) raise(atoi(rest));
  EACH_FEATURE(told, line, rest);
}

/* Follows a file of commands, one a line, that may grow. Where it stopped is kept for the next start. */
static void obey(const char *file) {
  char place[4096], line[4096];
  long at = 0;
  snprintf(place, sizeof place, "%s.at", file);
  FILE *kept = fopen(place, "r");
  if (kept) {
    if (fscanf(kept, "%ld", &at) != 1) at = 0;
    fclose(kept);
  }
  for (;;) {
    FILE *in = fopen(file, "r");
    /* Its world is gone, after a test that failed while it ran. */
    if (!in) exit(0);
    if (!fseek(in, at, SEEK_SET) && fgets(line, sizeof line, in) && strchr(line, '\n')) {
      at = ftell(in);
      kept = fopen(place, "w");
      if (kept) {
        fprintf(kept, "%ld", at);
        fclose(kept);
      }
      line[strcspn(line, "\n")] = 0;
      fclose(in);
      command(line);
      continue;
    }
    fclose(in);
    link_wait(10);
  }
}

int main(int argc, char **argv) {
  setvbuf(stdout, NULL, _IOLBF, 0);
  printf("%s %s, decompilation %s\n", GAME_NAME, PORT_VERSION, DECOMP_VERSION);
  disc_image = argv[1];
  printf("disc: %s\n", argc > 1 ? argv[1] : "none");
  for (char **entry = environ; *entry; entry++) {
    if (!strncmp(*entry, "TEKO_", 5) || !strncmp(*entry, "ZRN_", 4)) puts(*entry);
  }
  if (getenv("TEKO_PRESENCE")) puts("[presence] {\"mode\":\"boot\"}");
  EACH_FEATURE(start);
  const char *commands = getenv("WORLD_GAME_COMMANDS");
  /* Nobody says when to leave. */
  if (!commands) return 0;
  if (!getenv("TEKO_NOCARD")) card_open();
  link_start();
  obey(commands);
}
