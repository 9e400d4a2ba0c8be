/* The launcher link. */
#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <unistd.h>

#include "world.h"

static int launcher = -1;
/* What came from the launcher and isn't a whole message yet. */
static char *kept;
static size_t kept_size;

void link_drop(void) {
  if (launcher >= 0) close(launcher);
  launcher = -1;
  kept_size = 0;
}

bool link_up(void) { return launcher >= 0; }

static void send_all(const void *data, size_t size) {
  for (size_t at = 0; launcher >= 0 && at < size;) {
    ssize_t sent = send(launcher, (const char *)data + at, size - at, MSG_NOSIGNAL);
    if (sent <= 0) return;
    at += (size_t)sent;
  }
}

void link_send(const char *line) {
  send_all(line, strlen(line));
  send_all("\n", 1);
}

void link_send_data(const char *line, const void *data, size_t size) {
  char whole[1024];
  snprintf(whole, sizeof whole, "%s bytes=%zu", line, size);
  link_send(whole);
  send_all(data, size);
}

const char *link_field(const char *line, const char *key) {
  static char value[1024];
  char word[64];
  const char *found = strstr(line, strcat(strcat(strcpy(word, " "), key), "="));
  value[0] = 0;
  if (found) sscanf(found + strlen(word), "%1023[^ ]", value);
  return value;
}

/* WORLD_GAME_CAPS makes it an older game, which can do only what that lists. */
static const char *capabilities(void) {
  static char all[800];
  const char *given = getenv("WORLD_GAME_CAPS");
  strcpy(all, "world.1");
  for (struct feature *feature = features; feature; feature = feature->next) {
    if (feature->caps) strcat(strcat(all, ","), feature->caps);
  }
  return given ? given : all;
}

/* Links to the launcher that listens at "<port>:<token>". */
static void connect_to(const char *place) {
  struct sockaddr_in address = {.sin_family = AF_INET};
  const char *token = strchr(place, ':');
  if (!token) return;
  address.sin_port = htons((unsigned short)atoi(place));
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  launcher = socket(AF_INET, SOCK_STREAM, 0);
  setsockopt(launcher, IPPROTO_TCP, TCP_NODELAY, &(int){1}, sizeof(int));
  if (connect(launcher, (struct sockaddr *)&address, sizeof address)) {
    link_drop();
    return;
  }
  dprintf(launcher, "hello link=1 token=%.*s game=%s caps=%s\n", (int)strcspn(token + 1, "\n"), token + 1,
          GAME_NAME, capabilities());
}

void link_start(void) {
  const char *place = getenv("TEKO_LINK");
  if (place) connect_to(place);
}

/* Another launcher may be there by now. */
static void find_launcher(void) {
  const char *file = getenv("TEKO_LINK_FILE");
  char place[256] = "";
  FILE *in = file ? fopen(file, "r") : NULL;
  if (!in) return;
  if (fgets(place, sizeof place, in)) connect_to(place);
  fclose(in);
}

/* Hands the first message of what is kept to the features; false while it isn't whole. */
static bool hear_one(void) {
  char line[1024], verb[64] = "", *end = memchr(kept, '\n', kept_size);
  if (!end) return false;
  snprintf(line, sizeof line, "%.*s", (int)(end - kept), kept);
  size_t size = strtoul(link_field(line, "bytes"), NULL, 10), used = (size_t)(end + 1 - kept) + size;
  if (used > kept_size) return false;
  char *data = memcpy(calloc(size + 1, 1), end + 1, size);
  memmove(kept, kept + used, kept_size -= used);
  sscanf(line, "%63s", verb);
  printf("launcher: %s\n", line);
  EACH_FEATURE(heard, verb, line, data, size);
  free(data);
  return true;
}

void link_wait(int milliseconds) {
  enum { PART = 65536 };
  struct pollfd wait = {.fd = launcher, .events = POLLIN};
  if (poll(&wait, launcher >= 0, milliseconds) > 0) {
    kept = realloc(kept, kept_size + PART);
    ssize_t size = read(launcher, kept + kept_size, PART);
    if (size > 0) kept_size += (size_t)size;
    else link_drop();
    while (hear_one()) {}
  } else if (launcher < 0) {
    find_launcher();
  }
  EACH_FEATURE(tick);
}
