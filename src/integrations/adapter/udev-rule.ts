/** The rule that lets the logged-in user open the adapter on Linux. All of it is fixed text. */

export const RULES_FILE = "/etc/udev/rules.d/51-gcadapter.rules";

export const RULES = `# GameCube adapters in Wii U mode (057e:0337), for Teko Launcher and Dolphin
SUBSYSTEM=="usb", ATTRS{idVendor}=="057e", ATTRS{idProduct}=="0337", TAG+="uaccess"
KERNEL=="hidraw*", ATTRS{idVendor}=="057e", ATTRS{idProduct}=="0337", TAG+="uaccess"
`;

const RELOAD = "udevadm control --reload-rules";
const APPLY = "udevadm trigger --action=change --subsystem-match=usb --subsystem-match=hidraw";

/** The rule reaches its file as an argument, never through the shell's parsing. */
export const allowCommand = () => ({
  command: "pkexec",
  args: ["/bin/sh", "-c", `printf "%s" "$1" > "$2" && ${RELOAD} && ${APPLY}`, "sh", RULES, RULES_FILE],
});

/** For a system without pkexec, or a user without a password, as a Steam Deck's is at first. */
export const terminalCommand = (): string =>
  `sudo tee ${RULES_FILE} > /dev/null <<'EOF'\n${RULES}EOF\nsudo ${RELOAD} && sudo ${APPLY}`;
