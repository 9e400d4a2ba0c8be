/** The place of the last number that is at most `most`, in numbers that never fall; 0 where there is none. */
export function lastUpTo(numbers: ArrayLike<number>, most: number): number {
  let low = 0;
  for (let high = numbers.length - 1; low < high; ) {
    const middle = (low + high + 1) >> 1;
    if (numbers[middle]! <= most) low = middle;
    else high = middle - 1;
  }
  return low;
}
