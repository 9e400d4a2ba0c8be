import type { Triple } from "../../formats/models/model-data.ts";

/** A value with a random part: the value for a draw from 0 to 1. */
export type Spread = (draw: number) => number;

export type Fields = ReturnType<typeof fieldsAt>;

/** The fields of one block of an effect file, which the caller has found to lie inside it. */
export function fieldsAt(file: DataView, at: number) {
  const number = (field: number) => file.getFloat32(at + field);
  return {
    flags: file.getUint16(at),
    number,
    vector: (field: number): Triple => [number(field), number(field + 4), number(field + 8)],
    spread(field: number, randomField = field + 4): Spread {
      const [base, random] = [number(field), number(randomField)];
      return (draw) => base + random * draw;
    },
  };
}
