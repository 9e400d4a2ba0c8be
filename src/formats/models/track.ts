/**
 * The games' player of one animated value. Its key data is little-endian, unlike the rest of the file, and is read
 * as the games read it, with the clock counting from the last key passed.
 */
import { type Dat, damaged } from "./hsd-file.ts";

const CONSTANT = 1;
const LINEAR = 2;
const HERMITE_FLAT = 3;
const HERMITE = 4;
const SLOPE = 5;
const KEY = 6;

const STOPPED = 0;
const NEW = 1;
const LOAD = 2;
const PASSED = 3;
const WAITING = 4;
const EMITTED = 5;
const ENDED = 6;

const FLOAT = 0;
const S16 = 0x20;
const U16 = 0x40;
const S8 = 0x60;
const U8 = 0x80;

const word = new Int32Array(1);
const float = new Float32Array(word.buffer);

/** The curve from `p0` to `p1` with the slopes `d0` and `d1` a frame; `inverse` is 1 over its length in frames. */
export function hermite(
  inverse: number,
  time: number,
  p0: number,
  p1: number,
  d0: number,
  d1: number,
): number {
  const u = time * inverse;
  const rise = u * u * (3 - 2 * u);
  return p0 * (1 - rise) + p1 * rise + time * (d0 * (u * u - 2 * u + 1) + d1 * (u * u - u));
}

type TrackData = {
  data: Uint8Array;
  at: number;
  length: number;
  startFrame: number;
  fracValue: number;
  fracSlope: number;
};

export class Track {
  readonly #data: Uint8Array;
  readonly #end: number;
  readonly #fracValue: number;
  readonly #fracSlope: number;
  readonly #update: (value: number) => void;
  #at: number;
  #time: number;
  #state = NEW;
  #opcode = 0;
  #interpolation = 0;
  #keysLeft = 0;
  #term = 0;
  #p0 = 0;
  #p1 = 0;
  #d0 = 0;
  #d1 = 0;
  #pending = false;
  #hit = false;
  #slopeDirty = false;

  constructor(track: TrackData, update: (value: number) => void) {
    this.#data = track.data;
    this.#at = track.at;
    this.#end = track.at + track.length;
    this.#time = Math.trunc(track.startFrame);
    this.#fracValue = track.fracValue;
    this.#fracSlope = track.fracSlope;
    this.#update = update;
  }

  #byte(): number {
    return this.#data[this.#at++] ?? damaged();
  }

  #number(fraction: number): number {
    if (fraction === FLOAT) {
      word[0] = this.#byte() | (this.#byte() << 8) | (this.#byte() << 16) | (this.#byte() << 24);
      return float[0]!;
    }
    const unit = 2 ** -(fraction & 0x1f);
    switch (fraction & 0xe0) {
      case S16:
        return (((this.#byte() | (this.#byte() << 8)) << 16) >> 16) * unit;
      case U16:
        return (this.#byte() | (this.#byte() << 8)) * unit;
      case S8:
        return ((this.#byte() << 24) >> 24) * unit;
      case U8:
        return this.#byte() * unit;
      default:
        return 0;
    }
  }

  /** Adds a number's further groups of seven bits, lowest first, to what is read of it. */
  #groups(start: number, unit: number): number {
    let value = start;
    let worth = unit;
    for (let more = true; more; worth *= 128) {
      const byte = this.#byte();
      // A damaged file's number can outgrow everything; nothing times endless would be no number at all.
      if (byte & 0x7f) value += (byte & 0x7f) * worth;
      more = byte >= 0x80;
    }
    return value;
  }

  #readHeader(): void {
    const header = this.#byte();
    this.#opcode = header & 0x0f;
    this.#keysLeft = ((header >> 4) & 7) + 1;
    if (header & 0x80) this.#keysLeft = this.#groups(this.#keysLeft, 8);
    // Slopes of an unknown kind take no bytes, so a damaged count would never end. From the second on they change
    // nothing more.
    if (this.#opcode === SLOPE && takesNoBytes(this.#fracSlope)) this.#keysLeft = Math.min(this.#keysLeft, 2);
  }

  /** Loads the next key and answers the state to go on in. */
  #load(): number {
    if (this.#at >= this.#end) return ENDED;
    this.#interpolation = this.#opcode;
    if (this.#keysLeft === 0) this.#readHeader();
    this.#keysLeft--;
    const next = this.#state === NEW ? PASSED : WAITING;
    switch (this.#opcode) {
      case CONSTANT:
      case LINEAR:
        this.#p0 = this.#p1;
        this.#p1 = this.#number(this.#fracValue);
        if (this.#interpolation !== SLOPE) {
          this.#d0 = this.#d1;
          this.#d1 = 0;
        }
        return next;
      case HERMITE_FLAT:
      case HERMITE:
        this.#p0 = this.#p1;
        this.#d0 = this.#d1;
        this.#p1 = this.#number(this.#fracValue);
        this.#d1 = this.#opcode === HERMITE ? this.#number(this.#fracSlope) : 0;
        return next;
      case SLOPE:
        this.#d0 = this.#d1;
        this.#d1 = this.#number(this.#fracSlope);
        return this.#state;
      case KEY:
        this.#launch();
        this.#p1 = this.#number(this.#fracValue);
        this.#pending = true;
        return next;
      default:
        return STOPPED;
    }
  }

  #launch(): void {
    if (!this.#pending) return;
    this.#interpolation = this.#opcode;
    this.#pending = false;
    this.#hit = true;
    this.#p0 = this.#p1;
  }

  #emit(): void {
    switch (this.#interpolation) {
      case KEY:
        if (this.#hit) {
          this.#hit = false;
          this.#update(this.#p0);
        }
        break;
      case CONSTANT:
        this.#update(this.#time >= this.#term ? this.#p1 : this.#p0);
        break;
      case LINEAR:
        if (this.#slopeDirty) {
          this.#slopeDirty = false;
          if (this.#term) this.#d0 = (this.#p1 - this.#p0) / this.#term;
          else {
            this.#d0 = 0;
            this.#p0 = this.#p1;
          }
        }
        this.#update(this.#d0 * this.#time + this.#p0);
        break;
      case HERMITE_FLAT:
      case HERMITE:
      case SLOPE:
        this.#update(
          this.#term ? hermite(1 / this.#term, this.#time, this.#p0, this.#p1, this.#d0, this.#d1) : this.#p1,
        );
        break;
    }
  }

  /** Moves the clock on by `rate` frames and gives `update` the values due. */
  advance(rate: number): void {
    if (this.#state === STOPPED) return;
    this.#time += rate;
    if (this.#time < 0) return;
    let carry = 0;
    for (;;) {
      switch (this.#state) {
        case NEW:
        case LOAD:
          this.#state = this.#load();
          break;
        case PASSED:
          if (this.#hit) this.#emit();
          if (this.#at >= this.#end) this.#state = ENDED;
          else {
            this.#term = this.#groups(0, 1);
            this.#slopeDirty = true;
            this.#state = LOAD;
          }
          break;
        case WAITING:
          if (this.#term <= this.#time) {
            carry = this.#term;
            this.#time -= this.#term;
            this.#state = PASSED;
            break;
          }
          this.#emit();
          this.#state = EMITTED;
          return;
        case EMITTED:
          this.#state = WAITING;
          break;
        case ENDED:
          this.#time += carry;
          this.#launch();
          this.#emit();
          return;
        default:
          this.#state = STOPPED;
          return;
      }
    }
  }
}

function takesNoBytes(fraction: number): boolean {
  const kind = fraction & 0xe0;
  return fraction !== FLOAT && (kind === 0 || kind > U8);
}

/** What one frame of one track counts for, against the file's `spend`. */
const TRACK_FRAME = 4;

/** A track of an animation object: its type and how to play it. */
type TrackPlace = { type: number; play(update: (value: number) => void): Track };

/** The tracks that have key data, of the animation object at `aobj` (0 for none). */
export function readTracks(dat: Dat, aobj: number, frames: number): TrackPlace[] {
  if (!aobj) return [];
  return dat
    .chain(dat.pointer(aobj + 0x08), 0x00)
    .filter((fobj) => dat.pointer(fobj + 0x10) !== 0)
    .map((fobj) => ({
      type: dat.u8(fobj + 0x0c),
      play(update) {
        const at = dat.pointer(fobj + 0x10);
        const length = dat.u32(fobj + 0x04);
        if (at + length > dat.data.length) damaged();
        dat.spend(length + frames * TRACK_FRAME);
        const startFrame = dat.f32(fobj + 0x08);
        const fracValue = dat.u8(fobj + 0x0d);
        const fracSlope = dat.u8(fobj + 0x0e);
        return new Track({ data: dat.data, at, length, startFrame, fracValue, fracSlope }, update);
      },
    }));
}
