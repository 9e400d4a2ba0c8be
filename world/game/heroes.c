/* Loads the files that a story gives its hero in place of the disc's, and ends over any that a real game would trip on. */
#include <dirent.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "world.h"

enum { SCENE_HEADER = 0x20, SLOT = 0xd0, PEOPLE_CLIPS = 155, TRAILER = 16, DEEPEST = 1000, RGBA8 = 6 };

struct bytes {
  const unsigned char *at;
  size_t size;
};

struct scene {
  size_t joints, clips, bent, layers, uncompressed;
};

static char path[4096];
static struct bytes data;
/* One for each offset of the data: whether a pointer stands there. */
static char *relocated;

static void expect(bool sound, const char *otherwise) {
  static char reason[4400];
  if (sound) return;
  snprintf(reason, sizeof reason, "%s %s", path, otherwise);
  fail(reason);
}

static struct bytes part(struct bytes whole, size_t at, size_t size) {
  expect(at <= whole.size && size <= whole.size - at, "points outside itself");
  return (struct bytes){whole.at + at, size};
}

static uint32_t word(struct bytes whole, size_t at) {
  const unsigned char *b = part(whole, at, 4).at;
  return (uint32_t)b[0] << 24 | (uint32_t)b[1] << 16 | (uint32_t)b[2] << 8 | b[3];
}

static size_t padded(size_t size) { return (size + 31) / 32 * 32; }

/* The game follows every word that isn't zero, so one that wasn't relocated would lead anywhere. */
static size_t pointer(size_t at) {
  size_t to = word(data, at);
  expect(!to || relocated[at], "has a pointer that isn't relocated");
  return to;
}

static void count_layers(size_t material, struct scene *scene) {
  for (size_t layer = material ? pointer(material + 8) : 0; layer; layer = pointer(layer + 4), scene->layers++) {
    size_t image = pointer(layer + 0x4c), sides = word(data, image + 4);
    if (word(data, image + 8) != RGBA8) continue;
    expect(pointer(image) % 32 == 0, "has texels off their 32 bytes");
    part(data, pointer(image), (sides >> 16) * (sides & 0xffff) * 4);
    scene->uncompressed++;
  }
}

static void count_joints(size_t joint, struct scene *scene, int depth) {
  for (; joint; joint = pointer(joint + 0x0c)) {
    expect(depth < DEEPEST && ++scene->joints < data.size, "has joints in a circle");
    if (word(data, joint + 4) & 0x600000) scene->bent++;
    for (size_t mesh = pointer(joint + 0x10); mesh; mesh = pointer(mesh + 4)) {
      count_layers(pointer(mesh + 8), scene);
      for (size_t strip = pointer(mesh + 0x0c); strip; strip = pointer(strip + 4))
        expect(pointer(strip + 0x10) % 32 == 0, "has a display list off its 32 bytes");
    }
    count_joints(pointer(joint + 8), scene, depth + 1);
  }
}

static void check_clip(size_t node, size_t joint) {
  for (; node && joint; node = pointer(node + 4), joint = pointer(joint + 0x0c)) {
    size_t animation = pointer(node + 8);
    for (size_t track = animation ? pointer(animation + 8) : 0; track; track = pointer(track))
      part(data, pointer(track + 0x10), word(data, track + 4));
    check_clip(pointer(node), pointer(joint + 8));
  }
  expect(!node, "has a clip for joints that it lacks");
}

static struct scene read_scene(struct bytes file) {
  struct scene scene = {0};
  expect(word(file, 0) == file.size, "isn't as long as it says");
  data = part(file, SCENE_HEADER, word(file, 4));
  size_t table = SCENE_HEADER + data.size, roots = table + (size_t)word(file, 8) * 4;
  relocated = calloc(data.size + 1, 1);
  for (size_t entry = table; entry < roots; entry += 4) {
    size_t at = word(file, entry);
    expect(word(data, at) <= data.size && !relocated[at]++, "has a pointer that leads outside, or is relocated twice");
  }
  size_t set = pointer(pointer(word(file, roots)));
  count_joints(pointer(set), &scene, 0);
  for (size_t list = pointer(set + 4); list && pointer(list); list += 4, scene.clips++)
    check_clip(pointer(list), pointer(set));
  free(relocated);
  return scene;
}

/* Nothing where there is no such file: the disc's model serves then. */
static struct bytes load(const char *folder, const char *name, const char *ending) {
  snprintf(path, sizeof path, "%s/%s%s", folder ? folder : "", name, ending);
  FILE *in = folder ? fopen(path, "rb") : NULL;
  if (!in) return (struct bytes){0};
  fseek(in, 0, SEEK_END);
  size_t size = (size_t)ftell(in);
  unsigned char *all = malloc(size + 1);
  rewind(in);
  expect(fread(all, 1, size, in) == size, "can't be read");
  fclose(in);
  return (struct bytes){all, size};
}

static void field_model(struct bytes file, bool xd) {
  if (!file.at) return;
  struct scene scene = read_scene(file);
  expect(!xd || scene.clips == PEOPLE_CLIPS, "hasn't a person's clips");
  expect(!scene.bent, "has limbs that the field doesn't bend");
  printf("hero: field model with %zu joints and %zu clips\n", scene.joints, scene.clips);
}

static struct scene battle_scene(struct bytes file, bool xd) {
  size_t after_slots = xd ? padded(0x84 + word(file, 0x10) * SLOT) + padded(word(file, 8)) : 0x40;
  return read_scene(part(file, after_slots, word(file, 0)));
}

void wear_look(const char *line) {
  int side = 0, hero = 0, named = 0;
  sscanf(line, "look %d %d %n", &side, &hero, &named);
  const char *name = strrchr(line + named, '/');
  if (!name) return (void)printf("hero: side %d is hero %d as on the disc\n", side, hero);
  char folder[4096];
  snprintf(folder, sizeof folder, "%.*s", (int)(name - line - named), line + named);
  struct bytes file = load(folder, name + 1, "");
  expect(file.at, "isn't there");
  struct scene scene = battle_scene(file, !strcmp(GAME_NAME, "xd"));
  expect(scene.layers && scene.uncompressed == scene.layers, "has textures that weren't repainted");
  printf("hero: side %d is hero %d, repainted\n", side, hero);
}

static void battle_model(struct bytes file, bool xd) {
  if (!file.at) return;
  size_t size = word(file, 0), particles = padded(word(file, xd ? 8 : 4)), count = word(file, xd ? 0x10 : 8);
  struct scene scene = battle_scene(file, xd);
  struct bytes slots = part(file, xd ? 0x84 : 0x40 + padded(size) + particles, count * SLOT);
  for (size_t slot = 0; slot < count; slot++) {
    struct bytes one = part(slots, slot * SLOT, SLOT);
    bool plays = word(one, 4) && (word(one, 0x8c) != 0) == xd;
    expect(plays || (slot != 6 && slot != 7), "has no snag motions");
    expect(!plays || word(one, 0x90) < scene.clips, "has a slot for a clip that it lacks");
    for (size_t at = 0x4c; plays && at < 0x8c; at += 4)
      expect((int32_t)word(one, at) < (int32_t)scene.joints, "has an effect on a joint that it lacks");
  }
  struct bytes trailer = part(file, file.size - TRAILER, TRAILER);
  float scale = 1;
  if (!memcmp(trailer.at, "CHCS", 4)) memcpy(&scale, &(uint32_t){word(trailer, 4)}, sizeof scale);
  printf("hero: battle model with snag motions, camera scale %.3f\n", scale);
}

/* Every archive's folder holds that archive's rides. */
static int rides_in(const char *folder) {
  int count = 0;
  DIR *list = opendir(folder);
  for (struct dirent *entry; list && (entry = readdir(list));) {
    char inner[4096];
    if (entry->d_name[0] == '.') continue;
    snprintf(inner, sizeof inner, "%s/%s", folder, entry->d_name);
    if (!strstr(entry->d_name, ".dat")) count += rides_in(inner);
    else if (strlen(entry->d_name) == strlen("00000000.dat")) count += read_scene(load(folder, entry->d_name, "")).joints > 0;
  }
  if (list) closedir(list);
  return count;
}

static void start(void) {
  const char *hero = getenv("TEKO_PLAYER"), *own = getenv("TEKO_HERO_MODEL"), *rides = getenv("TEKO_HERO_VEHICLES");
  const bool xd = !strcmp(GAME_NAME, "xd");
  char folder[4096];
  if (!hero) return;
  printf("hero: plays as %s\n", own ? "the player's character" : hero);
  const char *models = own ? own : getenv(xd ? "TEKO_HERO_FIELD" : "TEKO_HERO_SNAG");
  field_model(load(models, own ? "field" : hero, ".dat"), xd);
  battle_model(load(models, own ? "battle" : hero, ".pkx"), xd);
  if (!own && !rides) return;
  snprintf(folder, sizeof folder, "%s/%s", own ? own : rides, own ? "" : hero);
  printf("hero: %d rides\n", rides_in(folder));
}

FEATURE(.start = start)
