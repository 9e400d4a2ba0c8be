/*
 * The story: it continues the card's save as it starts, sends its picture, and carries out commands in the field.
 * The world tells it:
 *   title, continue       quits to the title screen without saving; loads the card's save again
 *   menu, field           leaves and reaches a moment at which it carries out commands
 *   save                  saves what it has in memory
 *   release party 0 2     lets a Pokémon go, unsaved
 *   hold box 0 2 200      gives a Pokémon an item to hold (0 takes it off), unsaved
 *   become box 0 2 65     has a Pokémon evolve into that species, unsaved
 *   new-game              plays on as another trainer, unsaved
 *   entries 1             keeps received Shadow Pokémon as an older game did
 *   next-command unsaved  the next command can't be saved, and is undone
 *   next-command silent   the next command is carried out and saved, but the link ends before it is answered
 *   next-command held     the next command stays under way until "next-command" alone is told
 *   next-command released the next Pokémon to be taken was let go before; then the player quits unsaved, and continues
 */
#include <stdio.h>
#include <stdlib.h>

#include "save.h"

static bool started, safe = true, whole_due, header_due;
static int entries = 2;
static char *command, next_command[16];

static bool busy(void) { return command && safe && !strcmp(next_command, "held"); }

static void send_picture(bool whole) {
  static u8 picture[0x40 + sizeof save];
  const u8 *parts[3] = {save.plain, save.boxes, save.shadows};
  size_t sizes[3] = {PLAIN_SIZE, save.boxes[0] ? BOXES_SIZE : 0, save.shadows[0] ? SHADOWS_SIZE : 0}, size = 0x40;
  memcpy(memset(picture, 0, 0x40), OF("CPLV\1\1", "CPLV\1\2"), 6);
  picture[7] = (u8)entries;
  if (save.loaded) {
    picture[6] = (u8)(1 | (safe ? 6 : 0) | (busy() ? 8 : 0));
    put32(picture + 8, get32(save_hero() + 0x2c));
    put32(picture + 12, save.count);
    for (int i = 0; i < 3; size += sizes[i++]) {
      put32(picture + 16 + i * 4, (uint32_t)sizes[i]);
      memcpy(picture + size, parts[i], sizes[i]);
    }
  }
  link_send_data("live", picture, whole ? size : 0x40);
  whole_due = header_due = false;
}

static void answer(const char *result) {
  char text[200];
  link_send_data("result", text, (size_t)snprintf(text, sizeof text, "%.19s\n%s\n", command, result));
  free(command);
  command = NULL;
}

static void carry_out(void) {
  static struct save before;
  before = save;
  const char *result = trade_command(command + 20);
  bool released = !strcmp(next_command, "released") && strstr(command + 20, "take ");
  bool changed = !released && memcmp(&before, &save, sizeof save);
  if (released) result = "no missing";
  if (changed && !strcmp(next_command, "unsaved")) save = before, result = "no save the card can't be written";
  else if (changed) save_store();
  if (!strcmp(next_command, "silent")) link_drop();
  if (released || strcmp(next_command, "released")) next_command[0] = 0;
  /* The picture goes first: whoever hears the result looks at the save. */
  send_picture(true);
  answer(result);
  if (released) save_load(), whole_due = true;
}

static void start_once(void) {
  if (!started) save_load();
  started = true;
}

static void told(const char *verb, char *rest) {
  start_once();
  bool saves = !strcmp(verb, "save");
  if (!strcmp(verb, "menu") || !strcmp(verb, "field")) safe = *verb == 'f', header_due = true;
  else if (!strcmp(verb, "entries")) entries = atoi(rest), header_due = true;
  else if (!strcmp(verb, "next-command")) snprintf(next_command, sizeof next_command, "%s", rest);
  else if (!strcmp(verb, "continue") || (saves && *rest)) save_load(), whole_due = true;
  else if (!save.loaded) return;
  else if (!strcmp(verb, "title")) save.loaded = false, whole_due = true;
  else if (!strcmp(verb, "release")) trade_release(rest), whole_due = true;
  else if (!strcmp(verb, "hold")) trade_hold(rest), whole_due = true;
  else if (!strcmp(verb, "become")) trade_become(rest), whole_due = true;
  else if (!strcmp(verb, "new-game")) save_hero()[0x2f]++, stamp_new_game(), whole_due = true;
  else if (saves) save_store(), whole_due = true;
}

static void heard(const char *verb, const char *line, char *data, size_t size) {
  if (!strcmp(verb, "welcome")) whole_due = true;
  if (!strcmp(verb, "cancel") && command && !busy() && !strncmp(command + 3, link_field(line, "id"), 16))
    answer("no cancelled");
  if (strcmp(verb, "command") || size <= 20) return;
  if (command) answer("no cancelled");
  command = strdup(data);
  header_due = busy();
}

static void tick(void) {
  start_once();
  /* The launcher has given up on a command whose link ended, and settles it by the save as it is now. */
  if (command && !link_up()) answer("no cancelled");
  if (command && save.loaded && safe && !busy()) carry_out();
  if (whole_due || header_due) send_picture(whole_due);
}

FEATURE(.caps = "shadowtrade.2,shadowtrade-species.1,trade.1,evolve.1,trade-partner.1,arrive.1", .told = told,
        .heard = heard, .tick = tick)
