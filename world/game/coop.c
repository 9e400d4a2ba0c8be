/*
 * Story co-op: two games greet each other over UDP, and then print what the other is told to say
 * ("coop-say TEXT"). A game hosts from its start, or once the launcher has opened a room for it.
 */
#include <arpa/inet.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <unistd.h>

#include "world.h"

enum { TICKS_BETWEEN_HELLOS = 10 };

static int own = -1;
static struct sockaddr_in other;
static char name[128];
static bool joining;

static struct sockaddr_in local(const char *port) {
  struct sockaddr_in address = {.sin_family = AF_INET, .sin_port = htons((unsigned short)atoi(port))};
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  return address;
}

static void leave_coop(void) {
  if (own >= 0) close(own);
  own = -1;
}

static void open_as(const char *player, const char *port) {
  struct sockaddr_in address = local(port);
  leave_coop();
  snprintf(name, sizeof name, "%s", player ? player : "");
  own = socket(AF_INET, SOCK_DGRAM, 0);
  if (bind(own, (struct sockaddr *)&address, sizeof address)) fail("the co-op port is taken");
}

static void tell_other(const char *verb, const char *text) {
  char packet[1200];
  int size = snprintf(packet, sizeof packet, "%s %.1000s", verb, text);
  sendto(own, packet, (size_t)size, 0, (struct sockaddr *)&other, sizeof other);
}

static void start(void) {
  const char *port = getenv("TEKO_MULTIPLAYER_PORT"), *host = getenv("TEKO_MULTIPLAYER_ADDRESS");
  if (!port && !host) return;
  open_as(getenv("TEKO_MULTIPLAYER_NAME"), port ? port : "0");
  joining = host && strchr(host, ':');
  if (joining) other = local(strchr(host, ':') + 1);
}

static void tick(void) {
  static int ticks;
  char packet[1200];
  socklen_t length = sizeof other;
  if (own < 0) return;
  if (joining && ticks++ % TICKS_BETWEEN_HELLOS == 0) tell_other("hello", name);
  for (ssize_t size;
       (size = recvfrom(own, packet, sizeof packet - 1, MSG_DONTWAIT, (struct sockaddr *)&other, &length)) >= 0;) {
    packet[size] = 0;
    printf("co-op: %s\n", packet);
    if (!strncmp(packet, "hello ", 6)) tell_other("welcome", name);
    joining = false;
  }
}

static void heard(const char *verb, const char *line, char *data, size_t size) {
  (void)size;
  if (!strcmp(verb, "coop-hosted")) open_as(data, link_field(line, "port"));
  else if (!strcmp(verb, "coop-closed")) leave_coop();
  else if (!strcmp(verb, "coop-error")) printf("co-op: %s\n", data);
}

static void told(const char *verb, char *rest) {
  if (!strcmp(verb, "coop-say") && own >= 0) tell_other("says", rest);
}

FEATURE(.caps = "coop-host.1", .start = start, .told = told, .heard = heard, .tick = tick)
