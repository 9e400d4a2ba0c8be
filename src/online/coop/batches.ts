/**
 * The room pays for each message, and a save is some 170 packets at once: so packets go in batches, each
 * packet after its length in two bytes.
 */

export const BATCH_MS = 15;
/** The room takes messages of 16 KB at most. */
export const BATCH_BYTES = 12_000;
const LENGTH_BYTES = 2;
/** One packet as large as they come. */
const LARGEST_BATCH = LENGTH_BYTES + 0xffff;
/** Far more than a game sends between two batches. Many thousand empty ones would hold the launcher for seconds. */
export const MOST_PACKETS = 500;

export function createBatcher(send: (batch: Buffer) => void) {
  let packets: Buffer[] = [];
  let size = 0;
  let timer: NodeJS.Timeout | undefined;

  function drop(): void {
    clearTimeout(timer);
    timer = undefined;
    packets = [];
    size = 0;
  }

  function flush(): void {
    const batch = Buffer.allocUnsafe(size);
    let at = 0;
    for (const packet of packets) {
      at = batch.writeUInt16BE(packet.length, at);
      at += packet.copy(batch, at);
    }
    drop();
    if (batch.length) send(batch);
  }

  function queue(packet: Buffer): void {
    if (size + LENGTH_BYTES + packet.length > BATCH_BYTES) flush();
    packets.push(packet);
    size += LENGTH_BYTES + packet.length;
    timer ??= setTimeout(flush, BATCH_MS);
  }

  return { queue, drop };
}

/** The whole packets of a batch; one that is cut off ends it, and so does one too many. */
export function* packetsOf(batch: Buffer): Generator<Buffer> {
  if (batch.length > LARGEST_BATCH) return;
  let count = 0;
  for (let at = LENGTH_BYTES; at <= batch.length && count < MOST_PACKETS; count++) {
    const end = at + batch.readUInt16BE(at - LENGTH_BYTES);
    if (end > batch.length) return;
    yield batch.subarray(at, end);
    at = end + LENGTH_BYTES;
  }
}
