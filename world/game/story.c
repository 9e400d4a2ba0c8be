/*
 * The story's trainers, read from the disc. The launcher's edits are checked, applied and printed one by one. Each
 * time the save has another run, the game writes its spoiler log and the teams as it has them.
 */
#include <stdio.h>
#include <stdlib.h>

#include "save.h"

/* What the launcher looks for in the program. */
const char *const story_abilities[] = {
    "story edits: shadows and later species", "story edits: prices",       "story edits: hidden abilities",
    "randomizer: later generations",          "randomizer: gen 5 and 6",   "randomizer: gen 7",
    "randomizer: packs' Pokemon",             "randomizer: base forms only", "randomizer: no repeated families",
    "randomizer: similar strength spread evenly",
};

#define ROW OF(0x50, 0x20)
#define SPECIES OF(0x0a, 0)
#define MOST_ROWS 5510
#define SHADOW_IDS 0x80
#define FIRST_SPARE_ID OF(0x44, 0x54)
enum { STARTERS = 1, SHADOWS = 2, TRAINERS = 4, GIFTS = 8 };

struct deck {
  int kind;
  unsigned rows, trainers;
  u8 pokemon[MOST_ROWS * 0x50], trainer[820 * 0x38];
};
/* Colosseum's one table is the first deck, of kind 0. */
struct tables {
  struct deck decks[3];
  u8 dark[SHADOW_IDS * 0x18];
};
static struct tables on_disc, edited, played;
static u8 *common;

/* An unpacked entry of an archive at the disc's top level; null where there is none. */
static u8 *disc_entry(const char *file, const char *name) {
  FILE *in = disc_image ? fopen(disc_image, "rb") : NULL;
  u8 head[0x440], *found = NULL;
  if (!in) return NULL;
  size_t size = fread(head, sizeof head, 1, in) && get32(head + 0x1c) == 0xc2339f3d ? get32(head + 0x428) : 0;
  u8 *table = calloc(size + 12, 1);
  if (size && !fseek(in, get32(head + 0x424), SEEK_SET) && fread(table, size, 1, in)) {
    for (u8 *names = table + get32(table + 8) * 12, *row = table + 12; row < names; row += 12) {
      if (row[0] || strcmp((char *)names + get32(row), file)) continue;
      u8 *archive = malloc(get32(row + 8));
      if (fseek(in, get32(row + 4), SEEK_SET) || !fread(archive, get32(row + 8), 1, in)) break;
      for (uint32_t i = 0; i < get32(archive + 0x0c); i++) {
        u8 *entry = archive + get32(archive + 0x60 + i * 4);
        if (!entry[0x0c] && !strcmp((char *)archive + get32(entry + 0x24), name)) found = archive + get32(entry + 4);
      }
    }
  }
  free(table);
  fclose(in);
  return found;
}

static unsigned section(u8 *deck, const char *tag, u8 *into, size_t row) {
  u8 *at = deck + 0x10;
  while (memcmp(at, tag, 4)) at += get32(at + 4);
  memcpy(into, at + 0x10, get32(at + 8) * row);
  return get32(at + 8);
}

/* False for a disc without a story. */
static bool read_disc(void) {
  static bool tried;
  if (tried) return on_disc.decks[0].rows;
  tried = true;
  u8 *module = disc_entry("common.fsys", "common_rel"), *dark = disc_entry("deck_archive.fsys", "DeckData_DarkPokemon.bin");
  if (!module || (IS_XD && !dark)) return false;
  common = module + (get32(module + get32(module + 0x10) + 4 * 8) & ~1u);
  static const char *const files[] = {"DeckData_Story.bin", "DeckData_Hundred.bin", "DeckData_Colosseum.bin"};
  for (int i = 0; i < OF(1, 3); i++) {
    struct deck *deck = &on_disc.decks[i];
    if (IS_XD) {
      u8 *file = disc_entry("deck_archive.fsys", files[i]);
      deck->kind = i == 2 ? 6 : i + 1;
      deck->trainers = section(file, "DTNR", deck->trainer, 0x38);
      deck->rows = section(file, "DPKM", deck->pokemon, ROW);
    } else {
      memcpy(deck->trainer, common + 0x91684, (deck->trainers = 820) * 0x34);
      memcpy(deck->pokemon, common + 0x9e5dc, (deck->rows = MOST_ROWS) * ROW);
    }
  }
  if (IS_XD) section(dark, "DDPK", on_disc.dark, 0x18);
  edited = on_disc;
  return true;
}

static struct deck *deck_of(unsigned kind) {
  for (int i = 0; i < OF(1, 3); i++)
    if (edited.decks[i].kind == (int)kind) return &edited.decks[i];
  return NULL;
}

static bool apply_row(unsigned kind, unsigned row, const char *hex) {
  struct deck *deck = deck_of(kind);
  if (!deck || row > deck->rows || row >= MOST_ROWS || strlen(hex) != ROW * 2 || strspn(hex, "0123456789abcdef") != ROW * 2) return false;
  for (int i = 0; i < ROW; i++) sscanf(hex + i * 2, "%2hhx", &deck->pokemon[row * ROW + i]);
  if (row == deck->rows) deck->rows++;
  return true;
}

static void set_dark(unsigned id, const unsigned *level_and_moves) {
  edited.dark[id * 0x18 + 2] = (u8)level_and_moves[0];
  for (int i = 0; i < 4; i++) put16(edited.dark + id * 0x18 + 0x0c + i * 2, level_and_moves[1 + i]);
}

static bool add_shadow(struct deck *deck, const unsigned *n) {
  static unsigned added;
  unsigned next = FIRST_SPARE_ID + added;
  if (added == OF(48, 44)) return false;
  u8 *trainer = deck->trainer + n[1] * OF(0x34, 0x38), *place = trainer + 0x1c + n[2] * 2;
  if (IS_XD) {
    put16(edited.dark + next * 0x18 + 6, get16(place));
    set_dark(next, n + 3);
    put16(place, next);
    trainer[4] |= 1 << n[2];
  } else deck->pokemon[(get16(trainer + 4) + n[2]) * ROW + 3] = (u8)next;
  added++;
  return true;
}

static bool apply(char *line) {
  unsigned n[102] = {0}, count = 0;
  char *verb = strtok(line, " "), *word;
  if (!verb) return false;
  while ((word = strtok(NULL, " "))) {
    if (count == 2 && !strcmp(verb, "row")) return apply_row(n[0], n[1], word) && !strtok(NULL, " ");
    if (count == 102 || word[strspn(word, "0123456789")] || strlen(word) > 5 || (n[count++] = (unsigned)atoi(word)) > 0xffff) return false;
  }
  struct deck *deck = deck_of(n[0]);
  bool place = deck && n[1] < deck->trainers && n[2] < 6;
  if (!strcmp(verb, "team") && IS_XD && count == 4 && place) put16(deck->trainer + n[1] * 0x38 + 0x1c + n[2] * 2, n[3]);
  else if (!strcmp(verb, "dark") && IS_XD && count == 6 && n[0] < SHADOW_IDS) set_dark(n[0], n + 1);
  else if (!strcmp(verb, "addshadow")) return count == 8 && place && add_shadow(deck, n);
  else if (!strcmp(verb, "shop")) return count && n[0] < OF(14, 21);
  else return count == 3 && (!strcmp(verb, "shadow") || !strcmp(verb, "price"));
  return true;
}

static void start(void) {
  const char *path = getenv("TEKO_STORY_EDITS");
  char line[1024], words[1024];
  if (!path) return;
  FILE *in = fopen(path, "r");
  if (!in || !fgets(line, sizeof line, in) || strcmp(line, "storyedits 1\n") || !read_disc()) fail("the story edits can't be read");
  int count = 0;
  while (fgets(line, sizeof line, in)) {
    if (line[0] == '#') continue;
    line[strcspn(line, "\n")] = 0;
    if (!apply(strcpy(words, line))) fail("the story edits hold a line that is none");
    printf("story edit: %s\n", line);
    count++;
  }
  fclose(in);
  printf("story edits: %d applied\n", count);
}

struct run {
  uint32_t seed;
  unsigned options, generations;
};

static u8 *stamp(void) { return IS_XD ? save_section(10) : save.plain + 0x1df88; }
static uint32_t check_word(const u8 *at) { return (((0x52554e31 ^ get32(at + 8)) * 0x01000193u) ^ (get32(at + 4) & 0xffffff)) * 0x01000193u; }

void stamp_new_game(void) {
  const char *planned = getenv("TEKO_RANDOMIZER");
  struct run run;
  u8 *at = memset(stamp(), 0, 0x20);
  if (!planned || sscanf(planned, "%x:%u:%u", &run.seed, &run.options, &run.generations) != 3) return;
  memcpy(at, "CRND\1", 5);
  at[5] = (u8)run.options, at[6] = (u8)run.generations, at[7] = (u8)(run.options >> 8);
  put32(at + 8, run.seed);
  put32(at + 12, check_word(at));
}

static struct run stamped(void) {
  const u8 *at = stamp();
  if (memcmp(at, "CRND\1", 5) || get32(at + 12) != check_word(at) || !(at[6] & 0x7f)) return (struct run){0};
  return (struct run){get32(at + 8), at[5] | (unsigned)at[7] << 8, at[6]};
}

static unsigned national(unsigned id) { return id < 413 ? get16(common + OF(0x121a04, 0x280f8) + id * OF(0x11c, 0x124) + 0x12) : id - OF(26, 28); }

/* One of the disc's own species, of the run's generations where it has any of those three. */
static unsigned chosen(struct run run, uint32_t what) {
  for (uint32_t state = run.seed ^ what * 0x9e3779b1u;;) {
    state = state * 1664525 + 1013904223;
    unsigned id = 1 + (state >> 12) % 411, number = national(id);
    if (number && (!(run.generations & 7) || run.generations & (number > 251 ? 4 : number > 151 ? 2 : 1))) return id;
  }
}

static unsigned shadow_id(int deck, unsigned row) {
  if (!IS_XD) return played.decks[0].pokemon[row * ROW + 3];
  for (unsigned id = 1; id < SHADOW_IDS && !deck; id++)
    if (get16(played.dark + id * 0x18 + 6) == row) return id;
  return 0;
}

/* What the player changed there stays as it is, whatever the run and Difficulty make of the others. */
static bool is_edited(int d, unsigned row) {
  return memcmp(edited.decks[d].pokemon + row * ROW, on_disc.decks[d].pokemon + row * ROW, ROW) != 0;
}

static void randomize(struct run run) {
  const char *path = getenv("TEKO_RANDOMIZER_LOG");
  FILE *log = fopen(path ? path : "/dev/null", "w");
  bool told[256] = {0};
  if (!log) fail("the spoiler log can't be written");
  fprintf(log, "seed %08X options %u generations %u\n", run.seed, run.options, run.generations);
  for (unsigned i = 0; run.options & STARTERS && i < OF(2, 1); i++) fprintf(log, "starter %u %u\n", OF(196, 133) + i, national(chosen(run, 0x200 + i)));
  if (run.options & GIFTS) fprintf(log, "gift %u %u\n", OF(311, 239), national(chosen(run, 0x210)));
  for (int d = 0; d < OF(1, 3); d++) {
    for (unsigned row = 1; row < played.decks[d].rows; row++) {
      u8 *species = played.decks[d].pokemon + row * ROW + SPECIES;
      unsigned was = get16(species), id = shadow_id(d, row), number = (unsigned)played.decks[d].kind * 4096 + row;
      /* XD's story relies on these two. */
      if (!was || is_edited(d, row) || (IS_XD && (id == 73 || id == 81))) continue;
      if (!(run.options & (id ? SHADOWS : TRAINERS))) continue;
      put16(species, chosen(run, id ? id : 0x1000 + number));
      if (!id) fprintf(log, "row %u %u %u\n", number, national(was), national(get16(species)));
      else if (!told[id]) fprintf(log, "%s %u %u %u\n", id < FIRST_SPARE_ID ? "shadow" : "extra", id, national(was), national(get16(species)));
      told[id] = true;
    }
  }
  fclose(log);
  printf("randomizer: seed %08X options %u generations %u\n", run.seed, run.options, run.generations);
}

static void write_row(FILE *out, const char *verb, unsigned index, const u8 *row, int size) {
  fprintf(out, "%s %u ", verb, index);
  for (int i = 0; i < size; i++) fprintf(out, "%02x", row[i]);
  fputc('\n', out);
}

static void write_teams(struct run run, int d) {
  const struct deck *deck = &played.decks[d];
  char path[4096];
  snprintf(path, sizeof path, IS_XD ? "%s-deck%d" : "%s", getenv("TEKO_STORY_TEAMS"), deck->kind);
  FILE *out = fopen(path, "w");
  if (!out) fail("the teams can't be written");
  fprintf(out, IS_XD ? "storyteams 1 xd deck %d\n" : "storyteams 1 colosseum\n", deck->kind);
  fprintf(out, "run %08X %u %u\nkey %s\n", run.seed, run.options, run.generations, getenv("TEKO_STORY_TEAMS_KEY"));
  for (unsigned row = 0; row < deck->rows; row++)
    if (memcmp(deck->pokemon + row * ROW, on_disc.decks[d].pokemon + row * ROW, ROW)) write_row(out, "row", row, deck->pokemon + row * ROW, ROW);
  for (unsigned i = 0; IS_XD && i < deck->trainers; i++) {
    fprintf(out, "dtnr %u %u", i, deck->trainer[i * 0x38 + 4]);
    for (int k = 0; k < 6; k++) fprintf(out, " %u", get16(deck->trainer + i * 0x38 + 0x1c + k * 2));
    fputc('\n', out);
  }
  for (unsigned id = 1; IS_XD && !d && id < SHADOW_IDS; id++)
    if (get16(played.dark + id * 0x18 + 6)) write_row(out, "ddpk", id, played.dark + id * 0x18, 0x18);
  fclose(out);
}

/* Difficulty's first field is how many percent the levels rise. */
static void raise_levels(int percent) {
  for (int d = 0; d < OF(1, 3); d++) {
    for (unsigned row = 1; row < played.decks[d].rows; row++) {
      if (is_edited(d, row)) continue;
      u8 *level = played.decks[d].pokemon + row * ROW + OF(4, 2);
      int raised = *level + *level * percent / 100;
      *level = (u8)(raised > 100 ? 100 : raised);
    }
  }
}

static void tick(void) {
  static struct run last = {.options = ~0u};
  if (!save.loaded) return;
  struct run run = stamped();
  const char *difficulty = getenv("TEKO_DIFFICULTY");
  if (!memcmp(&run, &last, sizeof run)) return;
  last = run;
  if ((!run.options && !difficulty) || !read_disc()) return;
  played = edited;
  if (run.options) randomize(run);
  if (difficulty) raise_levels(atoi(difficulty));
  if (!getenv("TEKO_STORY_TEAMS")) return;
  for (int d = 0; d < OF(1, 3); d++) write_teams(run, d);
  puts("story teams: written");
}

FEATURE(.start = start, .tick = tick)
