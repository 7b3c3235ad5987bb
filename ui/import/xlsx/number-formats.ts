/** What a number's format makes of it: a day, a time of day, both or neither. */
export interface NumberFormat {
  readonly date: boolean;
  readonly time: boolean;
  /** It measures how long something takes, such as 36 hours. */
  readonly span?: boolean;
}

const PLAIN: NumberFormat = Object.freeze({ date: false, time: false });
const DATE: NumberFormat = Object.freeze({ date: true, time: false });
const TIME: NumberFormat = Object.freeze({ date: false, time: true });
const SPAN: NumberFormat = Object.freeze({ ...PLAIN, span: true });
const BOTH: NumberFormat = Object.freeze({ date: true, time: true });

/** The formats that every workbook has without declaring them, by their numbers. */
export function builtInFormat(id: number): NumberFormat {
  if ((id >= 14 && id <= 17) || (id >= 27 && id <= 31) || id === 36 || (id >= 50 && id <= 58)) return DATE;
  if ((id >= 18 && id <= 21) || (id >= 32 && id <= 35) || id === 45 || id === 47) return TIME;
  return id === 22 ? BOTH : id === 46 ? SPAN : PLAIN;
}

export function classifyFormat(code: string): NumberFormat {
  const bare = code
    // Texts, single signs and padding are shown as they are; brackets hold colours, conditions and languages.
    .replace(/"[^"]*"|\\.|[_*]./g, "")
    .replace(/;.*$/s, "")
    .toLowerCase();
  if (/\[(h+|m+|s+)\]/.test(bare)) return SPAN;
  const signs = bare.replace(/\[[^[\]]*\]/g, "").replace(/am\/pm|a\/p|general/g, "");
  const hasTime = /[hs]/.test(signs);
  const hasDate = /[yd]|m{3}/.test(signs) || (signs.includes("m") && !hasTime);
  if (hasDate) return hasTime ? BOTH : DATE;
  return hasTime ? TIME : PLAIN;
}
