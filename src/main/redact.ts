/**
 * Takes logins out of the addresses in a text (`https://user:token@host/…`), for everything that is
 * logged, shown or sent. An ssh address keeps its user name, which is part of the address there.
 */
export function withoutLogin(text: string): string {
  return text.replace(/\b([a-z][a-z\d+.-]*:\/\/)([^\s/?#"'<>]*)@/gi, (_, scheme: string, login: string) =>
    scheme.toLowerCase() === "ssh://" ? `${scheme}${login.split(":")[0]}@` : scheme,
  );
}
