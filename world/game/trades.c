/* What the launcher's commands do to the save in memory. */
#include <stdio.h>

#include "save.h"

#define RND OF(0x04, 0x28)
#define TRAINER OF(0x14, 0x24)
#define ITEM OF(0x88, 0x02)
#define HP OF(0x8a, 0x04)
#define SHADOW_ID OF(0xd8, 0xba)
#define EVERSTONE 195

/* Slots are counted through: the party's six, then each box's thirty. */
static int slots(void) { return 6 + 30 * (save.boxes[0] ? 32 : RETAIL_BOXES); }

static u8 *at(int slot) {
  if (slot < 6) return save_hero() + 0x30 + slot * POKEMON_SIZE;
  int box = (slot - 6) / 30;
  u8 *pc = IS_XD ? save_section(2) : save.plain + 0xb90;
  u8 *start = box < RETAIL_BOXES ? pc + box * BOX_SIZE : save.boxes + 0x10 + (box - RETAIL_BOXES) * BOX_SIZE;
  return start + 0x14 + (slot - 6) % 30 * POKEMON_SIZE;
}

/* Goes on from the slots to the day care and XD's Purify Chamber; NULL past the last, and for an empty day care. */
static u8 *anywhere(int place) {
  u8 *day_care = IS_XD ? save_section(4) : save.plain + 0x8170;
  int past = place - slots() - 1;
  if (past < -1) return at(place);
  if (past == -1) return day_care[0] == 1 ? day_care + 8 : NULL;
  return IS_XD ? save_section(14) + past / 5 * 0x3d8 + past % 5 * POKEMON_SIZE : NULL;
}
#define PLACES (slots() + 1 + 9 * 5)

static bool is(const u8 *pokemon, unsigned species, uint32_t rnd, uint32_t trainer) {
  return pokemon && get16(pokemon) == species && get32(pokemon + RND) == rnd && get32(pokemon + TRAINER) == trainer;
}

static u8 *entry(unsigned id) { return save.shadows + 0x10 + (id & 127) * 0x50; }
static u8 *record(unsigned id) { return id >= 0x100 ? entry(id) + 8 : save_section(7) + (id & 127) * 0x48; }
static bool is_egg(const u8 *pokemon) { return IS_XD ? pokemon[0x1d] & 0x80 : pokemon[0xcb]; }

static bool is_shadow(const u8 *pokemon) {
  unsigned id = get16(pokemon + SHADOW_ID);
  return id && (IS_XD ? record(id)[0] >> 5 < 4 : pokemon[0xdc] < 0x80);
}

static const char *ok(const char *before, int slot, const char *after) {
  static char line[100];
  int box = slot < 6 ? 0 : (slot - 6) / 30, index = slot < 6 ? slot : (slot - 6) % 30;
  if (slot >= slots()) return "ok already";
  snprintf(line, sizeof line, "ok %s%s %d %d%s", before, slot < 6 ? "party" : "box", box, index, after);
  return line;
}

static void empty(int slot) {
  for (; slot < 5; slot++) memcpy(at(slot), at(slot + 1), POKEMON_SIZE);
  u8 *pokemon = memset(at(slot), 0, POKEMON_SIZE);
  if (IS_XD) pokemon[0x10] = 2, pokemon[0x15] = 0xff;
  else pokemon[0x0f] = 4, pokemon[0xd0] = 0xff, put32(pokemon + 0xdc, (uint32_t)-100);
}

static const char *take(int slot, bool shadowtrade) {
  bool another = slot >= 6;
  for (int i = 0; i < 6; i++) another |= i != slot && get16(at(i)) && !is_egg(at(i)) && get16(at(i) + HP);
  if (is_egg(at(slot))) return "no egg";
  if (is_shadow(at(slot)) != shadowtrade) return shadowtrade ? "no not-shadow" : "no shadow";
  if (shadowtrade && IS_XD && get16(at(slot) + SHADOW_ID) == 73) return "no lugia";
  if (!another) return "no last-pokemon";
  empty(slot);
  return ok("", slot, "");
}

/* An unused entry, else one whose Pokémon is purified and lets go of it; 0 for none. */
static unsigned free_entry(void) {
  u8 *holders[128] = {0};
  for (int place = 0; place < PLACES; place++) {
    u8 *pokemon = anywhere(place);
    if (pokemon && get16(pokemon) && get16(pokemon + SHADOW_ID) >= 0x100) holders[pokemon[SHADOW_ID + 1] & 127] = pokemon;
  }
  for (unsigned i = 0; i < 128; i++)
    if (!holders[i]) return 0x100 + i;
  for (unsigned i = 0; i < 128; i++)
    if (!is_shadow(holders[i])) return put16(holders[i] + SHADOW_ID, 0), 0x100 + i;
  return 0;
}

static bool unhex(const char *text, u8 *bytes, size_t size) {
  if (!text || strspn(text, "0123456789abcdef") != size * 2) return false;
  for (size_t i = 0; i < size; i++) sscanf(text + i * 2, "%2hhx", bytes + i);
  return true;
}

static const char *give(const char *words, bool received) {
  u8 pokemon[0x138], sent[0x48] = {0};
  const char *second = strstr(words, " record ");
  int slot = 0;
  if (!unhex(words, pokemon, POKEMON_SIZE) || !get16(pokemon)) return "no invalid";
  for (int place = 0; place < PLACES; place++) {
    if (is(anywhere(place), get16(pokemon), get32(pokemon + RND), get32(pokemon + TRAINER)))
      return ok("already ", place, "");
  }
  while (slot < slots() && get16(at(slot))) slot++;
  if (slot == slots()) return "no full";
  unsigned id = get16(pokemon + SHADOW_ID);
  if (received) {
    if (!id || id > 0x53 || (IS_XD && !unhex(second ? second + 8 : NULL, sent, 0x48))) return "no invalid";
    unsigned own = free_entry();
    if (!own) return "no entries";
    if (!save.shadows[0]) memcpy(memset(save.shadows, 0, SHADOWS_SIZE), OF("CPSH\1\1\0\x80", "CPSH\1\2\0\x80"), 8);
    put16(entry(own), id);
    memcpy(entry(own) + 8, sent, 0x48);
    put16(pokemon + SHADOW_ID, own);
    puts("shadowtrade: entries past the save");
  } else if (IS_XD && id && get32(record(id) + 0x1c) == get32(pokemon + RND)) {
    put32(record(id), (get32(record(id)) & ~0x38000u) | (slot < 6 ? 0x8000 : 0x10000));
    record(id)[0x11] = (u8)(slot < 6 ? 0 : (slot - 6) / 30);
  }
  memcpy(at(slot), pokemon, POKEMON_SIZE);
  return ok("", slot, "");
}

/* In Colosseum's numbers. */
static const struct { unsigned species, item, into, partner; } EVOLUTIONS[] = {
    {61, 187, 186}, {64, 0, 65},     {67, 0, 68},     {75, 0, 76},     {79, 187, 199},     {93, 0, 94},
    {95, 199, 208}, {117, 201, 230}, {123, 199, 212}, {137, 218, 233}, {373, 192, 374},    {373, 193, 375},
    {112, 617, 490}, {551, 0, 552},  {559, 0, 560},   {734, 0, 735},   {614, 0, 615, 642}, {642, 0, 643, 614},
};

static unsigned own_species(unsigned species) { return species + (IS_XD && species > 412 ? 2 : 0); }

/* Gives the species that it became, or 0. Its stats stay: this game has no tables. */
static unsigned evolve(u8 *pokemon, unsigned partner) {
  unsigned held = get16(pokemon + ITEM);
  for (size_t i = 0; held != EVERSTONE && i < sizeof EVOLUTIONS / sizeof *EVOLUTIONS; i++) {
    unsigned item = EVOLUTIONS[i].item + (IS_XD && EVOLUTIONS[i].item >= 0x224 ? 0x2e : 0);
    if (own_species(EVOLUTIONS[i].species) != get16(pokemon) || (item && item != held)) continue;
    if (EVOLUTIONS[i].partner && own_species(EVOLUTIONS[i].partner) != partner) continue;
    if (item) put16(pokemon + ITEM, 0);
    put16(pokemon, own_species(EVOLUTIONS[i].into));
    return get16(pokemon);
  }
  return 0;
}

static const char *arrive(int slot, bool shown, bool evolves, const char *text) {
  char after[40];
  const char *line = strstr(text, "\npartner ");
  unsigned partner = 0;
  if (line) sscanf(line + 9, "%x", &partner);
  for (line = text; (line = strstr(line, "\nshow ")); line++) printf("%.*s\n", (int)strcspn(line + 1, "\n"), line + 1);
  unsigned into = evolves ? evolve(at(slot), partner) : 0;
  /* Games that can't show an arrival say no more than this. */
  if (!shown) return into ? "ok evolved" : "ok";
  int size = sprintf(after, " shown");
  if (into) size += sprintf(after + size, " evolved %u", into);
  if (slot >= 6) strcpy(after + size, " pc");
  return ok("", slot, after);
}

static int slot_of(const char *area, unsigned box, unsigned index) {
  return (int)(strcmp(area, "box") ? index % 6 : 6 + box % 32 * 30 + index % 30);
}

const char *trade_command(char *text) {
  char verb[16] = "", area[8] = "";
  unsigned box, index, species, rnd, trainer, evolves = 0;
  sscanf(text, "%15s", verb);
  const char *words = text + strlen(verb) + 1;
  if (!strcmp(verb, "give")) return give(words, true);
  if (!strcmp(verb, "return") || !strcmp(verb, "trade-give")) return give(words, false);
  if (sscanf(words, "%7s %x %x %x %x %x %x", area, &box, &index, &species, &rnd, &trainer, &evolves) < 6)
    return "no invalid";
  int slot = slot_of(area, box, index);
  if (slot >= slots() || !is(at(slot), species, rnd, trainer))
    for (slot = 0; slot < slots() && !is(at(slot), species, rnd, trainer);) slot++;
  if (slot == slots()) return "no missing";
  if (!strcmp(verb, "take") || !strcmp(verb, "trade-take")) return take(slot, !strcmp(verb, "take"));
  if (!strcmp(verb, "evolve")) return arrive(slot, false, true, text);
  return strcmp(verb, "arrive") ? "no invalid" : arrive(slot, true, evolves, text);
}

void trade_release(const char *place) {
  char area[8];
  unsigned box, index;
  if (sscanf(place, "%7s %u %u", area, &box, &index) == 3 && slot_of(area, box, index) < slots())
    empty(slot_of(area, box, index));
}

static void set_field(const char *words, size_t field) {
  char area[8];
  unsigned box, index, value;
  if (sscanf(words, "%7s %u %u %u", area, &box, &index, &value) == 4 && slot_of(area, box, index) < slots())
    put16(at(slot_of(area, box, index)) + field, value);
}

void trade_hold(const char *words) { set_field(words, ITEM); }

/* The species comes first. */
void trade_become(const char *words) { set_field(words, 0); }
