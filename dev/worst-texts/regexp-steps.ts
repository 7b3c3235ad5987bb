/*
 * Turns a regular expression into a small program and runs it with backtracking, adding up steps
 * on the way. `ProgramWriter` walks the tree of parts and writes a flat list of instructions,
 * whose jumps are indices in that list. `RegExpSteps` keeps the list and runs it from one start
 * after another. The count and its limit are fields, so that the nested runs for lookarounds add
 * to the same sum; each search sets both anew.
 */
import { isAnchored, type Part, RegExpReader } from "./regexp-syntax";

/**
 * Counts the steps that a backtracking matcher takes for a regular expression: the engine's own can't be asked for, and
 * its time depends on the machine.
 */
export class RegExpSteps {
  private readonly program: readonly Instruction[];
  /**
   * Two for each group, its first and last place, then two for each loop that isn't a run. Group 0
   * has a pair too, so that group n begins at 2n.
   */
  private readonly registers: number;
  private readonly isUnicode: boolean;
  private readonly isAnchored: boolean;
  private steps = 0;
  private most = 0;

  constructor({ source, flags }: Pick<RegExp, "source" | "flags">) {
    this.isUnicode = /[uv]/.test(flags);
    const writer = new ProgramWriter(source, flags);
    this.program = writer.program;
    this.registers = writer.registers;
    this.isAnchored = writer.isAnchored;
  }

  /** What a search from `start` takes, or one try there. Counts no further than `most`. Also gives where it ended. */
  search(text: string, start: number, isSticky: boolean, most: number): { steps: number; end: number | null } {
    this.steps = 0;
    this.most = most;
    // `/b/` in "aab" takes 5 steps: one for each of the starts 0, 1 and 2, then one for the sign
    // and one for the end. The end of the text is a start too, as an expression may match nothing
    // there.
    for (
      let from = start;
      from <= text.length && this.steps <= most;
      from += this.codeAt(text, from) > 0xffff ? 2 : 1
    ) {
      this.steps += 1;
      // Engines skip at once what can't begin a match.
      if (isSticky || this.canBegin(text, from)) {
        const end = this.match(0, from, text, new Int32Array(this.registers).fill(-1));
        if (end !== null) return { steps: this.steps, end };
      }
      if (isSticky || this.isAnchored) break;
    }
    // Null also comes when the limit was passed; `steps` is then above `most`.
    return { steps: this.steps, end: null };
  }

  private canBegin(text: string, at: number): boolean {
    // Only a sign that must come first can rule out a start. A run that may be empty, a group, a
    // choice or a lookaround gives null here, and the start is tried.
    const first = this.program[0]!;
    const sign = first.kind === "sign" || (first.kind === "run" && first.least > 0) ? first.has : null;
    return sign === null || sign(this.codeAt(text, at));
  }

  private codeAt(text: string, at: number): number {
    // `signTest` refuses -1, so no sign fits at the end of the text.
    if (at >= text.length) return -1;
    return this.isUnicode ? text.codePointAt(at)! : text.charCodeAt(at);
  }

  /** The place that is reached once the program from `start` on has matched; null when it can't. */
  private match(start: number, from: number, text: string, registers: Int32Array): number | null {
    /** What is still to be tried: threes of an instruction, a place and how far it may go back. Registers are below 0. */
    const ways: number[] = [];
    let pc = start;
    let at = from;
    // The old value goes on the same stack as the choices, so turning back past this point
    // restores it. `~` makes register 0 into -1, which can't be the index of an instruction.
    const set = (register: number, value: number) => {
      ways.push(~register, registers[register]!, 0);
      registers[register] = value;
    };
    const turnBack = () => {
      while (ways.length > 0) {
        const limit = ways.pop()!;
        const place = ways.pop()!;
        const next = ways.pop()!;
        if (next < 0) {
          registers[~next] = place;
          continue;
        }
        // One entry stands for a whole range. After `a*` has taken "aaa" from 0, the entry has
        // place 2 and limit 0, and turning back gives 2, 1 and 0 in turn.
        if (place !== limit) ways.push(next, place + Math.sign(limit - place), limit);
        pc = next;
        at = place;
        return true;
      }
      return false;
    };
    while (this.steps <= this.most) {
      this.steps += 1;
      const step = this.program[pc]!;
      let isGoing = true;
      pc += 1;
      switch (step.kind) {
        case "end":
          return at;
        case "sign": {
          const next = this.pass(text, at, step);
          isGoing = next !== at;
          at = next;
          break;
        }
        case "run": {
          const begin = at;
          // The place after the least number of rounds, or -1 until that is reached. `a{2,}` on
          // "aaaa" gets to 4 with `nearest` at 2, so 3 and 2 are left to try. Going backward, `at`
          // falls below `begin`, and the sign of their difference turns the direction round.
          let nearest = step.least === 0 ? at : -1;
          for (let round = 1; round <= step.most; round += 1) {
            const next = this.pass(text, at, step);
            if (next === at) break;
            this.steps += 1;
            at = next;
            if (round === step.least) nearest = at;
          }
          isGoing = nearest >= 0;
          if (isGoing && at !== nearest) ways.push(pc, at + Math.sign(begin - at), nearest);
          break;
        }
        case "split":
          ways.push(step.second, at, at);
          pc = step.first;
          break;
        case "jump":
          pc = step.to;
          break;
        case "save":
          set(step.register, step.value ?? at);
          break;
        case "moved":
          // What matches nothing would be repeated for ever.
          isGoing = registers[step.register] !== at;
          break;
        case "count": {
          // The register starts at -1, so the first arrival makes 0. For `(?:ab){1,2}`, 0 goes in,
          // 1 goes in but keeps leaving for later, and 2 leaves. A lazy loop leaves first and
          // keeps the next round for later.
          const rounds = registers[step.register]! + 1;
          set(step.register, rounds);
          const [go, leave] = step.isLazy ? [step.end, pc] : [pc, step.end];
          if (rounds >= step.most) pc = step.end;
          else if (rounds >= step.least) {
            ways.push(leave, at, at);
            pc = go;
          }
          break;
        }
        case "place":
          isGoing = step.holds(text, at);
          break;
        case "look":
          // The inner run has its own stack, so once it has succeeded it isn't entered again for
          // another way. A positive one leaves its groups in the shared registers, a negative one
          // works on a copy. Null from a passed limit can look like a negative one that holds, but
          // then the outer loop stops too.
          isGoing =
            (this.match(pc, at, text, step.isNegative ? registers.slice() : registers) === null) === step.isNegative;
          pc = step.end;
          break;
        case "reference": {
          // A group that hasn't matched has -1 twice, which gives an empty piece that fits
          // everywhere.
          const [from = -1, to = -1] = registers.subarray(step.group * 2);
          const piece = text.slice(Math.min(from, to), Math.max(from, to));
          const begin = step.isBackward ? at - piece.length : at;
          this.steps += piece.length;
          isGoing = text.startsWith(piece, begin);
          at = step.isBackward ? begin : at + piece.length;
          break;
        }
      }
      if (!isGoing && !turnBack()) return null;
    }
    return null;
  }

  /** The place behind a sign that fits; the same place where none does. */
  private pass(text: string, at: number, { has, isBackward }: Sign): number {
    if (!isBackward) {
      const code = this.codeAt(text, at);
      return at < text.length && has(code) ? at + (code > 0xffff ? 2 : 1) : at;
    }
    // With the flag u or v, a surrogate pair before the place is one sign, so both halves are
    // passed together.
    const isPair = this.isUnicode && at > 1 && this.codeAt(text, at - 2) > 0xffff;
    const before = at - (isPair ? 2 : 1);
    return at > 0 && has(this.codeAt(text, before)) ? before : at;
  }
}

interface Sign {
  readonly has: (code: number) => boolean;
  readonly isBackward: boolean;
}

type Instruction =
  | { readonly kind: "end" }
  | ({ readonly kind: "sign" } & Sign)
  /** A sign as often as it comes. */
  | ({ readonly kind: "run"; readonly least: number; readonly most: number } & Sign)
  | { readonly kind: "split"; first: number; second: number }
  | { readonly kind: "jump"; to: number }
  | { readonly kind: "save"; readonly register: number; readonly value?: number }
  | { readonly kind: "moved"; readonly register: number }
  | {
      readonly kind: "count";
      readonly register: number;
      readonly least: number;
      readonly most: number;
      readonly isLazy: boolean;
      end: number;
    }
  | { readonly kind: "place"; readonly holds: (text: string, at: number) => boolean }
  | { readonly kind: "look"; readonly isNegative: boolean; end: number }
  | { readonly kind: "reference"; readonly group: number; readonly isBackward: boolean };

class ProgramWriter {
  readonly program: Instruction[] = [];
  readonly isAnchored: boolean;
  registers: number;

  constructor(
    source: string,
    private readonly flags: string,
  ) {
    const reader = new RegExpReader(source);
    const whole = reader.read();
    // With the flag m, `^` also fits after a line break, so later starts must still be tried.
    this.isAnchored = !flags.includes("m") && isAnchored(whole);
    // `groups` is complete only after `read`. `writeRepeat` adds its registers behind these.
    this.registers = (reader.groups + 1) * 2;
    this.write(whole, false);
    this.program.push({ kind: "end" });
  }

  private write(part: Part, isBackward: boolean): void {
    const { program } = this;
    switch (part.kind) {
      case "sequence":
        // In a lookbehind the matcher goes to the left, so the last part has to come first.
        for (const each of isBackward ? part.parts.toReversed() : part.parts) this.write(each, isBackward);
        break;
      case "choice":
        this.writeChoice(part.parts, isBackward);
        break;
      case "sign":
        program.push({ kind: "sign", has: signTest(part.written, this.flags), isBackward });
        break;
      case "place":
        program.push({ kind: "place", holds: placeTest(part.written, this.flags.includes("m")) });
        break;
      case "group": {
        const [first, last] = [part.index * 2, part.index * 2 + 1];
        // Going backward, the right edge of a group is reached first.
        program.push({ kind: "save", register: isBackward ? last : first });
        this.write(part.part, isBackward);
        program.push({ kind: "save", register: isBackward ? first : last });
        break;
      }
      case "look": {
        const look = { kind: "look", isNegative: part.isNegative, end: 0 } satisfies Instruction;
        program.push(look);
        this.write(part.part, part.isBehind);
        // `push` gives the new length, which is the index behind the inner end, where the outer
        // run goes on.
        look.end = program.push({ kind: "end" });
        break;
      }
      case "reference":
        program.push({ kind: "reference", group: part.group, isBackward });
        break;
      case "repeat":
        this.writeRepeat(part, isBackward);
    }
  }

  private writeChoice([part, ...others]: readonly Part[], isBackward: boolean): void {
    if (others.length === 0) {
      this.write(part!, isBackward);
      return;
    }
    // `a|b` at index 0 becomes: split to 1 or 3, a, jump to 4, b. Targets are filled in later
    // through the same objects that are already in the program.
    const split = { kind: "split", first: this.program.length + 1, second: 0 } satisfies Instruction;
    this.program.push(split);
    this.write(part!, isBackward);
    const jump = { kind: "jump", to: 0 } satisfies Instruction;
    split.second = this.program.push(jump);
    this.writeChoice(others, isBackward);
    jump.to = this.program.length;
  }

  private writeRepeat({ part, least, most, isLazy }: Extract<Part, { kind: "repeat" }>, isBackward: boolean): void {
    const { program } = this;
    if (part.kind === "sign" && !isLazy) {
      program.push({ kind: "run", least, most, has: signTest(part.written, this.flags), isBackward });
      return;
    }
    // `(?:ab)*` at index 0 becomes: save, count, save, a, b, moved, jump to 1; `end` is 7. The
    // jump goes to the count, as the save before it would begin the counting anew.
    const rounds = this.registers++;
    const place = this.registers++;
    program.push({ kind: "save", register: rounds, value: -1 });
    const count = { kind: "count", register: rounds, least, most, isLazy, end: 0 } satisfies Instruction;
    const start = program.push(count) - 1;
    program.push({ kind: "save", register: place });
    this.write(part, isBackward);
    program.push({ kind: "moved", register: place });
    count.end = program.push({ kind: "jump", to: start });
  }
}

/** Whether a sign is one of those meant. The engine itself tells, once for each. */
function signTest(written: string, flags: string): (code: number) => boolean {
  // With g or y, `test` would begin where the last match ended. Flags that change what a sign
  // means, such as i, s and u, stay.
  const sign = new RegExp(`^${written}$`, flags.replace(/[dgmy]/g, ""));
  const known: boolean[] = [];
  return (code) => {
    if (code < 0) return false;
    known[code] ??= sign.test(String.fromCodePoint(code));
    return known[code];
  };
}

function placeTest(written: "^" | "$" | "\\b" | "\\B", isLineWise: boolean): (text: string, at: number) => boolean {
  const isEnd = (text: string, at: number) => isLineWise && /[\n\r\u2028\u2029]/.test(text[at] ?? "");
  const isWord = (text: string, at: number) => /\w/.test(text[at] ?? "");
  // Beyond either edge there is no word sign, so "ab" has borders at 0 and 2 but not at 1.
  const isBorder = (text: string, at: number) => isWord(text, at - 1) !== isWord(text, at);
  if (written === "^") return (text, at) => at === 0 || isEnd(text, at - 1);
  if (written === "$") return (text, at) => at === text.length || isEnd(text, at);
  return written === "\\b" ? isBorder : (text, at) => !isBorder(text, at);
}
