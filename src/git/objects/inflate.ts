import { GitDataError } from "./git-data-error";

/**
 * Inflates DEFLATE data (RFC 1951) of known unpacked size in one go, straight into the result.
 *
 * A pack holds thousands of small streams without their compressed lengths. The platform's inflater can't
 * tell where a stream ended, and general ones spend more time on setting up than on a small object.
 */

const MAX_CODE_BITS = 15;
/** Codes up to this length are found in one look-up; longer ones are rare and are read bit by bit. */
const FAST_BITS = 10;

/*
 * What a code stands for, in one number: the code's length in bits 0 to 3, the number of extra bits that
 * follow it in bits 4 to 7, the value from bit 8. Literals have the sign bit. The end of a block has the
 * value 0, and codes that no stream may use have 15 extra bits as well.
 */
const LITERAL = 1 << 31;
const END_OF_BLOCK = 0;
const FORBIDDEN = 15 << 4;

const LENGTH_BASES = [
  3, 4, 5, 6, 7, 8, 9, 10, 11, 13, 15, 17, 19, 23, 27, 31, 35, 43, 51, 59, 67, 83, 99, 115, 131, 163, 195,
  227, 258,
];
const DISTANCE_BASES = [
  1, 2, 3, 4, 5, 7, 9, 13, 17, 25, 33, 49, 65, 97, 129, 193, 257, 385, 513, 769, 1025, 1537, 2049, 3073, 4097,
  6145, 8193, 12289, 16385, 24577,
];
const LITERAL_AND_LENGTH_MEANINGS = Int32Array.from([
  ...Array.from({ length: 256 }, (_, byte) => LITERAL | (byte << 8)),
  END_OF_BLOCK,
  ...LENGTH_BASES.map((base, i) => (base << 8) | ((i < 8 || base === 258 ? 0 : (i >> 2) - 1) << 4)),
  FORBIDDEN,
  FORBIDDEN,
]);
const DISTANCE_MEANINGS = Int32Array.from([
  ...DISTANCE_BASES.map((base, i) => (base << 8) | ((i < 4 ? 0 : (i >> 1) - 1) << 4)),
  FORBIDDEN,
  FORBIDDEN,
]);
const CODE_LENGTH_MEANINGS = Int32Array.from({ length: 19 }, (_, symbol) => symbol << 8);
/** The order in which a block lists the lengths of the codes for its code lengths. */
const CODE_LENGTH_ORDER = [16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15];

class HuffmanCode {
  /** Look-up by the next bits of the stream; 0 where the code is longer than the look-up or unused. */
  readonly fast = new Int32Array(1 << FAST_BITS);
  fastMask = 0;
  /** All meanings in the order of their codes and the number of codes of each length, for the longer ones. */
  private readonly sorted: Int32Array;
  private readonly counts = new Uint16Array(MAX_CODE_BITS + 1);
  private readonly next = new Uint16Array(MAX_CODE_BITS + 2);

  constructor(private readonly meanings: Int32Array) {
    this.sorted = new Int32Array(meanings.length);
  }

  /** Takes the code length of each symbol (0: unused) from `lengths`. */
  build(lengths: Uint8Array, start: number, end: number): this {
    const { fast, sorted, counts, next, meanings } = this;
    counts.fill(0);
    for (let i = start; i < end; i++) {
      const length = lengths[i] ?? 0;
      counts[length] = (counts[length] ?? 0) + 1;
    }
    counts[0] = 0;
    next[1] = 0;
    let unused = 1;
    let longest = 0;
    for (let length = 1; length <= MAX_CODE_BITS; length++) {
      const count = counts[length] ?? 0;
      next[length + 1] = (next[length] ?? 0) + count;
      if (count > 0) longest = length;
      unused = unused * 2 - count;
      if (unused < 0) throw new GitDataError("damaged zlib stream: impossible codes");
    }
    for (let i = start; i < end; i++) {
      const length = lengths[i] ?? 0;
      if (length === 0) continue;
      const place = next[length] ?? 0;
      next[length] = place + 1;
      sorted[place] = (meanings[i - start] ?? 0) | length;
    }

    // Streams hold the bits of a code in reverse, so a table for one more bit is the shorter one twice over.
    const fastBits = Math.min(longest, FAST_BITS);
    let code = 0;
    let place = 0;
    fast[0] = 0;
    for (let length = 1; length <= fastBits; length++) {
      const half = 1 << (length - 1);
      fast.copyWithin(half, 0, half);
      for (let left = counts[length] ?? 0; left > 0; left--) {
        fast[code] = sorted[place++] ?? 0;
        let bit = half;
        while (code & bit) bit >>= 1;
        code = (code & (bit - 1)) + bit;
      }
    }
    this.fastMask = (1 << fastBits) - 1;
    return this;
  }

  /** Reads a code that the look-up doesn't know; 0 when there is none that fits. */
  findLong(bits: number): number {
    let code = 0;
    let first = 0;
    let place = 0;
    for (let length = 1; length <= MAX_CODE_BITS; length++) {
      code |= (bits >>> (length - 1)) & 1;
      const count = this.counts[length] ?? 0;
      if (code - first < count) return this.sorted[place + code - first] ?? 0;
      place += count;
      first = (first + count) << 1;
      code <<= 1;
    }
    return 0;
  }
}

const fixedLengths = Uint8Array.from({ length: 288 + 32 }, (_, i) =>
  i < 144 ? 8 : i < 256 ? 9 : i < 280 ? 7 : i < 288 ? 8 : 5,
);
const fixedLiterals = new HuffmanCode(LITERAL_AND_LENGTH_MEANINGS).build(fixedLengths, 0, 288);
const fixedDistances = new HuffmanCode(DISTANCE_MEANINGS).build(fixedLengths, 288, 320);

interface BlockCodes {
  literals: HuffmanCode;
  distances: HuffmanCode;
}

const fixedCodes: BlockCodes = { literals: fixedLiterals, distances: fixedDistances };
const makeBlockCodes = (): BlockCodes => ({
  literals: new HuffmanCode(LITERAL_AND_LENGTH_MEANINGS),
  distances: new HuffmanCode(DISTANCE_MEANINGS),
});

/** Used by one block after the other. One that pauses in the middle keeps them, and the next gets new ones. */
let blockCodes = makeBlockCodes();
const codeLengthCode = new HuffmanCode(CODE_LENGTH_MEANINGS);
const blockLengths = new Uint8Array(288 + 32);

/** So much is unpacked, and so many blocks are begun, before the thread can be handed back. */
const BYTES_PER_STEP = 256 * 1024;
const BLOCKS_PER_STEP = 256;

class Inflater {
  /** Where the next byte to load is; up to 31 loaded bits wait in `bits`. */
  private at: number;
  private bits = 0;
  private bitCount = 0;
  private filled = 0;

  constructor(
    private readonly input: Uint8Array,
    start: number,
    private readonly output: Uint8Array,
  ) {
    this.at = start;
  }

  /** Gives the offset after the last byte of the stream. */
  *run(): Generator<void, number> {
    let isLast: number;
    let blocks = 0;
    do {
      if (++blocks % BLOCKS_PER_STEP === 0) yield;
      isLast = this.take(1);
      const kind = this.take(2);
      if (kind === 0) {
        this.copyStoredBlock();
        continue;
      }
      if (kind === 3) throw new GitDataError("damaged zlib stream: unknown kind of block");
      const codes = kind === 1 ? fixedCodes : this.readCodes();
      while (!this.inflateBlock(codes)) {
        if (codes === blockCodes) blockCodes = makeBlockCodes();
        yield;
      }
    } while (!isLast);
    if (this.filled < this.output.length) throw new GitDataError("the zlib stream is shorter than declared");
    return this.at - (this.bitCount >> 3);
  }

  private take(count: number): number {
    while (this.bitCount < count) {
      if (this.at >= this.input.length) throw cutShort();
      this.bits |= (this.input[this.at++] ?? 0) << this.bitCount;
      this.bitCount += 8;
    }
    const value = this.bits & ((1 << count) - 1);
    this.bits >>= count;
    this.bitCount -= count;
    return value;
  }

  private copyStoredBlock(): void {
    const start = this.at - (this.bitCount >> 3) + 4;
    this.bits = 0;
    this.bitCount = 0;
    if (start > this.input.length) throw cutShort();
    const [a = 0, b = 0, c = 0, d = 0] = this.input.subarray(start - 4, start);
    const length = a | (b << 8);
    if ((length ^ 0xffff) !== (c | (d << 8))) throw new GitDataError("damaged zlib stream: stored block");
    if (start + length > this.input.length) throw cutShort();
    if (this.filled + length > this.output.length) throw tooMuchData();
    this.output.set(this.input.subarray(start, start + length), this.filled);
    this.at = start + length;
    this.filled += length;
  }

  /** Reads the codes that a block brings along. */
  private readCodes(): BlockCodes {
    const literalCount = this.take(5) + 257;
    const distanceCount = this.take(5) + 1;
    const codeLengthCount = this.take(4) + 4;
    const lengths = blockLengths;
    lengths.fill(0, 0, 19);
    for (let i = 0; i < codeLengthCount; i++) lengths[CODE_LENGTH_ORDER[i] ?? 0] = this.take(3);
    codeLengthCode.build(lengths, 0, 19);

    const total = literalCount + distanceCount;
    let known = 0;
    while (known < total) {
      const symbol = this.takeCodeLengthSymbol();
      if (symbol < 16) {
        lengths[known++] = symbol;
        continue;
      }
      const repeated = symbol === 16 ? (lengths[known - 1] ?? 0) : 0;
      const end =
        known + (symbol === 16 ? 3 + this.take(2) : symbol === 17 ? 3 + this.take(3) : 11 + this.take(7));
      if (end > total || (symbol === 16 && known === 0)) {
        throw new GitDataError("damaged zlib stream: impossible code lengths");
      }
      lengths.fill(repeated, known, end);
      known = end;
    }
    blockCodes.literals.build(lengths, 0, literalCount);
    blockCodes.distances.build(lengths, literalCount, total);
    return blockCodes;
  }

  private takeCodeLengthSymbol(): number {
    // No code for code lengths has more than 7 bits. Four bytes of checksum follow every stream.
    while (this.bitCount < 7) {
      if (this.at >= this.input.length) throw cutShort();
      this.bits |= (this.input[this.at++] ?? 0) << this.bitCount;
      this.bitCount += 8;
    }
    const meaning = codeLengthCode.fast[this.bits & codeLengthCode.fastMask] ?? 0;
    if (meaning === 0) throw new GitDataError("damaged zlib stream: unknown code");
    this.bits >>= meaning & 15;
    this.bitCount -= meaning & 15;
    return meaning >> 8;
  }

  /** Goes on to the end of the block, or for one step: false when there is more. */
  private inflateBlock({ literals, distances }: BlockCodes): boolean {
    const { input, output } = this;
    const { fast: fastLiterals, fastMask: literalMask } = literals;
    const { fast: fastDistances, fastMask: distanceMask } = distances;
    const inputEnd = input.length;
    const outputEnd = output.length;
    let { at, bits, bitCount, filled } = this;
    const stepEnd = filled + BYTES_PER_STEP;
    let isAtEnd = false;

    while (filled < stepEnd) {
      if (bitCount < 16) {
        // Four bytes of checksum follow every stream, so a whole one is never read past its end.
        if (at + 1 >= inputEnd) throw cutShort();
        bits |= ((input[at] ?? 0) | ((input[at + 1] ?? 0) << 8)) << bitCount;
        at += 2;
        bitCount += 16;
      }
      let meaning = fastLiterals[bits & literalMask] ?? 0;
      if (meaning === 0) meaning = literals.findLong(bits);
      bits >>= meaning & 15;
      bitCount -= meaning & 15;
      if (meaning < 0) {
        if (filled >= outputEnd) throw tooMuchData();
        output[filled++] = meaning >> 8;
        continue;
      }

      let length = meaning >> 8;
      let extra = (meaning >> 4) & 15;
      if (length === 0) {
        if (meaning === 0 || extra !== 0) throw new GitDataError("damaged zlib stream: unknown code");
        isAtEnd = true;
        break;
      }
      if (bitCount < 16) {
        if (at + 1 >= inputEnd) throw cutShort();
        bits |= ((input[at] ?? 0) | ((input[at + 1] ?? 0) << 8)) << bitCount;
        at += 2;
        bitCount += 16;
      }
      length += bits & ((1 << extra) - 1);
      bits >>= extra;
      bitCount -= extra;

      if (bitCount < 16) {
        if (at + 1 >= inputEnd) throw cutShort();
        bits |= ((input[at] ?? 0) | ((input[at + 1] ?? 0) << 8)) << bitCount;
        at += 2;
        bitCount += 16;
      }
      meaning = fastDistances[bits & distanceMask] ?? 0;
      if (meaning === 0) meaning = distances.findLong(bits);
      bits >>= meaning & 15;
      bitCount -= meaning & 15;
      extra = (meaning >> 4) & 15;
      if (bitCount < extra) {
        if (at + 1 >= inputEnd) throw cutShort();
        bits |= ((input[at] ?? 0) | ((input[at + 1] ?? 0) << 8)) << bitCount;
        at += 2;
        bitCount += 16;
      }
      const distance = (meaning >> 8) + (bits & ((1 << extra) - 1));
      bits >>= extra;
      bitCount -= extra;

      let from = filled - distance;
      const copyEnd = filled + length;
      if (meaning >> 8 === 0 || from < 0) throw new GitDataError("damaged zlib stream: impossible distance");
      if (copyEnd > outputEnd) throw tooMuchData();
      while (filled < copyEnd) output[filled++] = output[from++] ?? 0;
    }
    this.at = at;
    this.bits = bits;
    this.bitCount = bitCount;
    this.filled = filled;
    return isAtEnd;
  }
}

function cutShort(): GitDataError {
  return new GitDataError("the zlib stream is cut short");
}

function tooMuchData(): GitDataError {
  return new GitDataError("the zlib stream is longer than declared");
}

/** Fills `output` from the stream at `start`, in steps, and gives the offset after the stream. */
export function inflateInto(output: Uint8Array, input: Uint8Array, start: number): Generator<void, number> {
  return new Inflater(input, start, output).run();
}
