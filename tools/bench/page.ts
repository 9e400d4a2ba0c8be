/** How long the page takes to draw, so that it never keeps the player waiting. */
import { stateRecord } from "../../world/page/page-state.ts";
import { type PageWindow, pageWindows } from "../../world/page/page-window.ts";
import { median, type Row } from "../measuring.ts";

declare const pushEvent: (event: string, payload: unknown) => void;

/** The whole page from a record: a task that begins or ends draws it at once. */
async function drawing({ page }: PageWindow): Promise<Row> {
  await page.click("#settings-cog");
  const times = await page.evaluate(() =>
    Array.from({ length: 200 }, (_, turn) => {
      const begun = performance.now();
      pushEvent("activity", turn % 2 ? null : { kind: "build", detail: "", percent: 5, startedAt: 0 });
      return performance.now() - begun;
    }),
  );
  return {
    name: "Drawing the whole page from a record, in ms",
    value: median(times),
    goal: 8,
  };
}

/** A build that prints 100,000 lines while its log is open, 4,000 of them in every frame. */
async function printing({ page }: PageWindow): Promise<Row> {
  await page.click("#console-toggle");
  const times = await page.evaluate(async () => {
    const held: number[] = [];
    for (let id = 1; id <= 100_000; ) {
      const begun = performance.now();
      for (const end = id + 4000; id < end; id++) {
        pushEvent("log", { id, sequence: id, stream: "stdout", text: `[${id}/100000] Building ${id}.o` });
      }
      await new Promise(requestAnimationFrame);
      held.push(performance.now() - begun);
    }
    return held;
  });
  return {
    name: "A frame in which 4,000 lines reach the open log, in ms",
    value: times.sort((a, b) => a - b)[Math.floor(times.length * 0.95)]!,
    goal: 50,
  };
}

export async function page(): Promise<Row[]> {
  const windows = await pageWindows();
  const record = stateRecord({ settings: { battleRules: 7, randomizer: true } });
  const rows = [];
  for (const measure of [drawing, printing]) rows.push(await measure(await windows.open({ record })));
  await windows.close();
  return rows;
}
