/** Values that nobody should send or store, of every kind that a careless check lets through. */
export const JUNK: readonly unknown[] = [
  undefined,
  null,
  true,
  -1,
  Number.NaN,
  1e99,
  "../../../../etc/passwd",
  "__proto__",
  "constructor",
  "--upload-pack=x\0",
  "\u202eيوسف 👨‍👩‍👧 \ud83d",
  "x".repeat(20_000),
  [[], null, {}],
  // It can't be made a text or a number, and claims to be a long list.
  { toString: 1, valueOf: 1, length: 1e9 },
];
