/** Notes are written as plain sentences; where the page cuts one is worked out here. */

export type Change = {
  tag: string | null;
  fix: boolean;
  headline: string;
  /** The rest of a long first sentence and all after it, read on in the headline's paragraph. */
  runOn: string;
  body: string;
};

const LONG_HEADLINE = 95;
const LONGEST_CLAUSE = 120;
const SHORTEST_CLAUSE = 30;

/** Stands for the colon in a Pokémon's name, which is neither a tag nor a place to cut. */
const HIDDEN_COLON = "\uE000";

const TAGGED = /^([A-Z][A-Za-z]+(?: [A-Za-z]+){0,2}):\s+(.+)$/s;
const FIRST_SENTENCE = /^(.+?[.!?])(?:\s+|$)(.*)$/s;

const capitalized = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);
const withColons = (text: string): string => text.replaceAll(HIDDEN_COLON, ": ");

/** The first comma outside parentheses at which a long headline can end, or -1. */
function clauseEnd(headline: string): number {
  const start = headline.slice(0, LONGEST_CLAUSE);
  let depth = 0;
  for (let at = 0; at < start.length; at++) {
    if (start[at] === "(") depth += 1;
    else if (start[at] === ")") depth = Math.max(0, depth - 1);
    else if (depth === 0 && at >= SHORTEST_CLAUSE && start.startsWith(", ", at)) return at;
  }
  return -1;
}

function headlineAndBody(text: string): [headline: string, body: string] {
  const [, sentence = text, after = ""] = FIRST_SENTENCE.exec(text) ?? [];
  const colon = text.indexOf(": ");
  const cutsAtColon = colon > 0 && colon < Math.min(LONG_HEADLINE, sentence.length);
  return cutsAtColon ? [text.slice(0, colon), capitalized(text.slice(colon + 2))] : [sentence, after];
}

export function splitChange(line = ""): Change {
  const text = line.trim().replaceAll("Type: Null", `Type${HIDDEN_COLON}Null`);
  const [, tag = null, tagged] = TAGGED.exec(text) ?? [];
  const rest = tagged ? capitalized(tagged) : text;
  const fix = /^Fixed\b/.test(rest);
  const [headline, body] = headlineAndBody(rest);
  const comma = headline.length > LONG_HEADLINE ? clauseEnd(headline) : -1;
  if (comma < 0) {
    return { tag, fix, headline: withColons(headline.replace(/\.$/, "")), runOn: "", body: withColons(body) };
  }
  const runOn = [headline.slice(comma), body].filter(Boolean).join(" ");
  return { tag, fix, headline: withColons(headline.slice(0, comma)), runOn: withColons(runOn), body: "" };
}
