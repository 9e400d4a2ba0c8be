/** JSON with one line for each entry `depth` levels down, so that a changed value shows as one changed line. */
export const jsonLines = (content: object, depth = 2): string => `${laidOut(content, depth, "")}\n`;

function laidOut(value: unknown, depth: number, indent: string): string {
  if (depth === 0 || typeof value !== "object" || value === null) return JSON.stringify(value);
  const list = Array.isArray(value);
  if (list && value.every((entry) => typeof entry === "number")) return JSON.stringify(value);
  const inner = `${indent}  `;
  const lines = Object.entries(value).map(
    ([key, entry]) => `${inner}${list ? "" : `${JSON.stringify(key)}: `}${laidOut(entry, depth - 1, inner)}`,
  );
  return [list ? "[" : "{", lines.join(",\n"), indent + (list ? "]" : "}")].join("\n");
}
