/*
 * Checks, on real worker threads, that replies are matched to their requests, that a thrown error
 * crosses with its notes, and that an ended thread is replaced at the next request.
 */
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import type { Trial } from "../../../world/trial.worker.ts";
import { useWorkers } from "../../../world/workers.ts";
import { endWorkers, jobWorker, keptWorker } from "./workers.ts";

const kind = { name: "trial", ended: "The trial ended." };

beforeAll(() => useWorkers(join(import.meta.dirname, "../../../world/trial.worker.ts")));

test("each answer finds its request, in whatever order they come", async () => {
  const worker = keptWorker<Trial>(kind);
  // `Promise.all` keeps the order of asking, so a reply given to the wrong request would show as
  // swapped values.
  const answers = await Promise.all([
    worker.ask("after", 40),
    worker.ask("after", 1),
    worker.ask("bytes", 2),
  ]);
  expect(answers).toEqual([40, 1, { bytes: Uint8Array.of(7, 7) }]);
});

test("a failure keeps its sentence and its notes, and the worker goes on", async () => {
  const worker = keptWorker<Trial>(kind);
  const thread = await worker.ask("thread");
  await expect(worker.ask("refuse")).rejects.toMatchObject({
    message: "Choose another file.",
    noReport: true,
  });
  // The same answer as before shows that a failed operation is only a reply and does not cost the
  // thread.
  expect(await worker.ask("thread")).toBe(thread);
});

test("a worker that ends fails all it owes, and the next request starts another", async () => {
  const worker = keptWorker<Trial>(kind);
  // This kind has no `exited`, so both requests fail with `ended` itself.
  const owed = await Promise.allSettled([worker.ask("after", 60_000), worker.ask("leave")]);
  expect(owed).toMatchObject([{ reason: { message: kind.ended } }, { reason: { message: kind.ended } }]);
  expect(await worker.ask("after", 1)).toBe(1);

  // `ask` posts and records its request at once, so it is already owed when `endWorkers` runs.
  const atQuit = worker.ask("after", 60_000);
  endWorkers();
  await expect(atQuit).rejects.toThrow(kind.ended);
});

test("every job has a thread of its own, and a missing worker is a failure", async () => {
  const jobs = jobWorker<Trial>(kind);
  expect(await jobs.ask("thread")).not.toBe(await jobs.ask("thread"));
  await expect(jobWorker<Trial>({ ...kind, name: "gone" }).ask("thread")).rejects.toThrow();
});
