/** Where the marks that tell about the whole text have to stand. */
const PROLOGUE = 1024;

/**
 * Pages 1250 to 1258 aren't listed, as `decoderFor` builds their names. Others that are missing
 * here are read as windows-1252.
 */
const CODE_PAGES: Readonly<Record<string, string>> = {
  65001: "utf-8",
  874: "windows-874",
  932: "shift_jis",
  936: "gbk",
  949: "euc-kr",
  950: "big5",
};

/** No program nests groups so deeply. What is kept of each would fill the memory. */
const MAX_DEPTH = 10_000;

/** Groups that hold no text of the message. */
const DESTINATIONS = new Set(
  `fonttbl colortbl stylesheet info pict header footer headerl headerr footerl footerr object themedata
  colorschememapping latentstyles datastore xmlnstbl listtable listoverridetable rsidtbl generator fldinst filetbl`.split(
    /\s+/,
  ),
);

const INSERTED: Readonly<Record<string, string>> = {
  par: "\r\n",
  line: "\r\n",
  tab: "\t",
  lquote: "\u2018",
  rquote: "\u2019",
  ldblquote: "\u201c",
  rdblquote: "\u201d",
  bullet: "\u2022",
  endash: "\u2013",
  emdash: "\u2014",
};

/** The HTML that Outlook wrapped into rich text; null where the text was none. */
export function extractHtmlFromRtf(bytes: Uint8Array): string | null {
  const prologue = latin1(bytes.subarray(0, PROLOGUE));
  // The lookahead refuses a longer number, such as `\fromhtml10`.
  if (!/\\fromhtml1(?!\d)/.test(prologue)) return null;
  const html = new RtfReader(bytes, decoderFor(/\\ansicpg(\d+)/.exec(prologue)?.[1] ?? "1252")).read();
  return html.trim() === "" ? null : html;
}

const latin1 = (bytes: Uint8Array) => Array.from(bytes, (byte) => String.fromCharCode(byte)).join("");

function decoderFor(codepage: string): TextDecoder {
  const isWindows = /^125[0-8]$/.test(codepage);
  try {
    return new TextDecoder(isWindows ? `windows-${codepage}` : (CODE_PAGES[codepage] ?? "windows-1252"));
  } catch {
    return new TextDecoder("windows-1252");
  }
}

/**
 * The state is replaced and never changed in place, so the copy on the stack stays as it was when
 * its group opened, and a closing brace only has to take it back.
 */
interface GroupState {
  /**
   * "htmltag" shows its text even while suppressed, "normal" only while not, and "skip" drops
   * everything. Groups inside inherit the mode, so all that a skipped group holds is dropped with
   * it.
   */
  readonly mode: "normal" | "htmltag" | "skip";
  /** What only readers without HTML are to show. */
  readonly isSuppressed: boolean;
  /** How many characters stand in for one that is given by its number. */
  readonly unicodeSkip: number;
  /** Nothing has stood in the group yet. */
  readonly isFresh: boolean;
  /**
   * Set by `\*`, after which the next control word decides whether the group is read or skipped.
   */
  readonly isStarred: boolean;
}

const BACKSLASH = 92;
const OPEN = 123;
const CLOSE = 125;
const CR = 13;
const LF = 10;
const APOSTROPHE = 39;
const BLANK = 32;

const isLetter = (code: number) => (code >= 65 && code <= 90) || (code >= 97 && code <= 122);
const isDigit = (code: number) => code >= 48 && code <= 57;

/**
 * Reads the text once from front to back. Visible bytes gather in `pending` and go to `parts` when
 * decoded. `at` isn't reset, so each text needs a new reader.
 */
class RtfReader {
  private state: GroupState = {
    mode: "normal",
    isSuppressed: false,
    unicodeSkip: 1,
    isFresh: false,
    isStarred: false,
  };
  private readonly stack: GroupState[] = [];
  private readonly parts: string[] = [];
  /** Bytes are decoded together: some characters take two of them. */
  private pending: number[] = [];
  private toSkip = 0;
  private at = 0;

  constructor(
    private readonly bytes: Uint8Array,
    private readonly decoder: TextDecoder,
  ) {}

  read(): string {
    while (this.at < this.bytes.length) {
      const code = this.bytes[this.at++] as number;
      if (code === OPEN) {
        // Stops reading but doesn't fail, so the text found up to here is still returned.
        if (this.stack.length === MAX_DEPTH) break;
        this.stack.push(this.state);
        this.set({ isFresh: true, isStarred: false });
      } else if (code === CLOSE) {
        this.state = this.stack.pop() ?? this.state;
        this.toSkip = 0;
      } else if (code === BACKSLASH) this.readControl();
      else if (code !== CR && code !== LF) this.textByte(code);
    }
    this.flush();
    return this.parts.join("");
  }

  private set(change: Partial<GroupState>): void {
    this.state = { ...this.state, ...change };
  }

  private isVisible(): boolean {
    const { mode, isSuppressed } = this.state;
    return mode === "htmltag" || (mode === "normal" && !isSuppressed);
  }

  private textByte(byte: number): void {
    if (this.state.isFresh) this.set({ isFresh: false });
    if (this.toSkip > 0) this.toSkip--;
    else if (this.isVisible()) this.pending.push(byte);
  }

  private insert(text: string): void {
    if (!this.isVisible()) return;
    // The bytes before the insertion have to be decoded first, or they would end up behind it.
    this.flush();
    this.parts.push(text);
  }

  private flush(): void {
    if (this.pending.length > 0) this.parts.push(this.decoder.decode(Uint8Array.from(this.pending)));
    this.pending = [];
  }

  private readControl(): void {
    const { bytes } = this;
    const code = bytes[this.at] ?? 0;
    // `\'82` gives one byte in hex. `at` stands on the apostrophe, so 3 leads past it and both
    // digits. Without two valid digits, the apostrophe is taken as a symbol and gives no text.
    if (code === APOSTROPHE) {
      const digits = latin1(bytes.subarray(this.at + 1, this.at + 3));
      if (/^[0-9a-f]{2}$/i.test(digits)) {
        this.at += 3;
        this.textByte(Number.parseInt(digits, 16));
        return;
      }
    }
    if (isLetter(code)) this.readWord();
    else {
      this.at++;
      this.readSymbol(String.fromCharCode(code));
    }
  }

  private readSymbol(symbol: string): void {
    // Returns before `isFresh` is cleared, since the next word still has to count as the first of
    // its group: `{\*\mhtmltag x}` is skipped only because of that.
    if (symbol === "*") {
      this.set({ isStarred: true });
      return;
    }
    this.set({ isFresh: false });
    if ("{}\\".includes(symbol)) this.textByte(symbol.charCodeAt(0));
    else if (symbol === "~") this.insert("\u00a0");
    else if (symbol === "_") this.insert("-");
  }

  private readWord(): void {
    const { bytes } = this;
    const from = this.at;
    while (this.at < from + 32 && isLetter(bytes[this.at] ?? 0)) this.at++;
    const word = latin1(bytes.subarray(from, this.at));
    const number = this.readNumber();
    // One blank after a control word ends it and isn't text; a second one would be.
    if (bytes[this.at] === BLANK) this.at++;
    const { mode, isFresh, isStarred } = this.state;
    // Leaves only after `at` has moved past the word and its number, as these would otherwise be
    // read again as text.
    if (mode === "skip") return;
    if (isFresh) this.set({ isFresh: false });
    // Only the first word of a group can make it a destination. `{\*\htmltag64 <p>}` becomes
    // readable with the word "htmltag", as the 64 was split off; other starred groups are skipped.
    if (isFresh && (isStarred || DESTINATIONS.has(word)))
      this.set({ mode: word === "htmltag" ? "htmltag" : "skip", isStarred: false });
    else if (word === "htmlrtf") this.set({ isSuppressed: number !== 0 });
    else if (word === "uc") this.set({ unicodeSkip: Math.max(0, number ?? 1) });
    else if (word === "u" && number !== null) {
      // Numbers are signed 16-bit values, so codes above 32,767 come as negative ones: -4064
      // stands for 61,472.
      this.insert(String.fromCharCode(number < 0 ? number + 65_536 : number));
      this.toSkip = this.state.unicodeSkip;
    } else if (Object.hasOwn(INSERTED, word)) this.insert(INSERTED[word] as string);
  }

  private readNumber(): number | null {
    const { bytes } = this;
    // A minus counts only before a digit. Otherwise it stays unread and becomes text.
    const isNegative = bytes[this.at] === 45 && isDigit(bytes[this.at + 1] ?? 0);
    const from = this.at + (isNegative ? 1 : 0);
    let end = from;
    while (end < from + 10 && isDigit(bytes[end] ?? 0)) end++;
    // Null differs from 0: `\htmlrtf` without a number starts the suppression, and `\htmlrtf0`
    // ends it.
    if (end === from) return null;
    this.at = end;
    return Number(latin1(bytes.subarray(from, end))) * (isNegative ? -1 : 1);
  }
}
