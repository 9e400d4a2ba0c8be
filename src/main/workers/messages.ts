/** What a worker can be asked: its operations by name. */
export type Operations = Record<string, (...args: never[]) => unknown>;

export type Question = { id: number; operation: string; args: unknown[] };

/** An error crosses as its sentence and what was noted on it, such as `noReport`. */
export type Failure = { message: string; notes: Record<string, unknown> };

export type Reply = { id: number; result: unknown } | { id: number; failure: Failure };
