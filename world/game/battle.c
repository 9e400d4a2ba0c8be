/*
 * Online battles, watched battles and replays. Like the real ones, a battle follows from its seed and the
 * players' choices alone: each turn one side is hit, and a Pokémon faints at its second hit.
 * The room server's rival plays by the same sums (world/servers/rooms/small-battle.ts).
 *
 * WORLD_BATTLE_PACE is a turn's milliseconds. The battle waits before the turn whose number stands in the
 * file beside the commands that ends in ".hold". Told "battle LINE", the game says that line itself.
 */
#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <time.h>
#include <unistd.h>

#include "world.h"

/* The launcher reads from the program what it can do. It has no pick screen, so the launcher's is used. */
__attribute__((used)) static const char *const CAN[] = {
    "online: battle version 3;",
    "online: story member",
    "battle, rules: ",
    "online: crossplay set: the fourth generation's under Platinum's rules",
    "online: crossplay set: generations 5 and 6 under X and Y's rules",
    "online: turn timer",
    "online: spectating",
    "online: Fairy type",
    "%u Pokemon have later base stats, %u a hidden ability",
    "replay: a saved battle of",
    "online: XD turn timer",
    "online: XD Platinum rules ",
    "online: XD spectating",
    "online: XD side %d battles as hero",
    GAME_NAME[0] == 'x' ? "online: Pokemon XD" : "",
};

enum { WATCHING = 2, MOST_CHOICES = 4096, NOBODY = -1 };

static int launcher = -1, me, size, pace = 900;
static char names[2][64];
static uint32_t state;
static struct {
  unsigned number, digest;
} choices[2][MOST_CHOICES];
static int given[2], taken[2], hits[2];
static int turn, replacing = NOBODY, seek_to, speed = 10;
static bool started, in_turn, ended, left, replay, paused;
static long long due;

static long long now(void) {
  struct timespec time;
  clock_gettime(CLOCK_MONOTONIC, &time);
  return time.tv_sec * 1000LL + time.tv_nsec / 1000000;
}

static void say(const char *line) {
  char whole[600];
  send(launcher, whole, (size_t)snprintf(whole, sizeof whole, "%.500s\n", line), MSG_NOSIGNAL);
}

static void say_number(const char *verb, int number) {
  char line[64];
  snprintf(line, sizeof line, "%s %d", verb, number);
  say(line);
}

static void note_choice(int side, const char *line) {
  if (given[side] == MOST_CHOICES) return;
  sscanf(line, "%*s %u d=%x", &choices[side][given[side]].number, &choices[side][given[side]].digest);
  given[side]++;
}

static void choose(const char *verb, unsigned number) {
  char line[64];
  if (me == WATCHING || given[me] > taken[me]) return;
  snprintf(line, sizeof line, "%s %u d=%08x", verb, number, state);
  note_choice(me, line);
  say(line);
}

static void end_battle(void) {
  ended = true;
  due = now() + pace;
}

static bool held(void) {
  char file[4096];
  int before = 0;
  snprintf(file, sizeof file, "%s.hold", getenv("WORLD_GAME_COMMANDS"));
  FILE *in = fopen(file, "r");
  if (!in) return false;
  bool found = fscanf(in, "%d", &before) == 1;
  fclose(in);
  return found && turn >= before;
}

static void play_turn(void) {
  unsigned moves = 0;
  for (int side = 0; side < 2; side++) {
    if (choices[side][taken[side]].digest != state && !ended) {
      say("desync");
      end_battle();
    }
    moves = moves * 4 + choices[side][taken[side]++].number;
  }
  if (ended) return;
  state = (state ^ (moves + 1)) * 16777619u;
  int hit = state >> 16 & 1;
  in_turn = false;
  due = now() + pace * 10 / speed;
  printf("turn %d: %s's Pokémon %s\n", turn, names[hit], ++hits[hit] % 2 ? "is hit" : "faints");
  if (hits[hit] == 2 * size) {
    printf("%s wins\n", names[!hit]);
    say_number("end", !hit);
    end_battle();
  } else if (hits[hit] % 2 == 0) {
    replacing = hit;
  }
}

/* False when the battle can't go on yet. */
static bool step(void) {
  if (replacing != NOBODY) {
    if (replacing == me) choose("irekae", (unsigned)hits[me] / 2);
    if (given[replacing] == taken[replacing]) return false;
    taken[replacing]++;
    replacing = NOBODY;
  }
  if (!in_turn) {
    if (turn >= seek_to && !left && (paused || now() < due)) return false;
    in_turn = true;
    if (replay) say_number("turn", turn + 1);
    turn++;
  }
  if (turn >= seek_to && held()) return false;
  choose("act", state >> (8 + 2 * me) & 3);
  if (given[0] == taken[0] || given[1] == taken[1]) return false;
  play_turn();
  return true;
}

static void hear(const char *line) {
  char verb[16] = "";
  int number = 0;
  sscanf(line, "%15s %d", verb, &number);
  if (!strcmp(verb, "from")) return note_choice(number & 1, line + strlen("from 0 "));
  if (!strcmp(verb, "act") || !strcmp(verb, "irekae")) return note_choice(!me, line);
  printf("battle: %s\n", line);
  if (!strcmp(verb, "config")) sscanf(line, "config %d %*d %d", &me, &size);
  else if (!strcmp(verb, "start")) started = sscanf(line, "start %u %63s %63s", &state, names[0], names[1]) == 3;
  else if (!strcmp(verb, "look")) wear_look(line);
  else if (!strcmp(verb, "replay")) replay = true;
  else if (!strcmp(verb, "seek")) seek_to = number, paused = false;
  else if (!strcmp(verb, "speed") && number > 0) speed = number;
  else if (!strcmp(verb, "pause")) paused = number;
  else if (!strcmp(verb, "left")) left = true;
  else if (!strcmp(verb, "close") || !strcmp(verb, "quit")) exit(0);
}

static void tick(void) {
  static char kept[65536];
  static size_t kept_size;
  if (launcher < 0) return;
  ssize_t got = recv(launcher, kept + kept_size, sizeof kept - kept_size, MSG_DONTWAIT);
  if (got == 0) exit(0);
  if (got > 0) kept_size += (size_t)got;
  for (char *end; (end = memchr(kept, '\n', kept_size));) {
    *end = 0;
    hear(kept);
    memmove(kept, end + 1, kept_size -= (size_t)(end + 1 - kept));
  }
  while (started && !ended && step()) {}
  if (left && !ended) end_battle();
  if (ended && now() >= due) exit(0);
}

static void start(void) {
  const char *port = getenv("TEKO_ONLINE"), *given_pace = getenv("WORLD_BATTLE_PACE");
  if (!port) return;
  if (given_pace) pace = atoi(given_pace);
  struct sockaddr_in address = {.sin_family = AF_INET, .sin_port = htons((unsigned short)atoi(port))};
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  launcher = socket(AF_INET, SOCK_STREAM, 0);
  setsockopt(launcher, IPPROTO_TCP, TCP_NODELAY, &(int){1}, sizeof(int));
  if (connect(launcher, (struct sockaddr *)&address, sizeof address) == 0) return;
  close(launcher);
  launcher = -1;
}

static void told(const char *verb, char *rest) {
  if (!strcmp(verb, "battle") && launcher >= 0) say(rest);
}

FEATURE(.start = start, .told = told, .tick = tick)
