/*
 * Turns the text of a TeX macros file into a map from macro names to bodies, and collects what it
 * can't read as errors. Comments are removed first, then a search goes from one defining command
 * to the next, and a parser for its form reads name and body. The parsers return null when the
 * form is wrong, and otherwise the end from which the search goes on.
 */
import type { MathMacros } from "./math-typesetter";

export interface MacroError {
  /** In the text without its comments. */
  readonly index: number;
  readonly message: string;
}

export interface ParsedMacros {
  readonly macros: MathMacros;
  readonly errors: readonly MacroError[];
}

interface Definition {
  readonly name: string;
  readonly body: string;
  readonly end: number;
}

/**
 * The lookahead keeps longer commands out: `\define` is not `\def`.
 */
const COMMAND = /\\(newcommand|renewcommand|providecommand|DeclareMathOperator|def|gdef)(?![A-Za-z])\*?/g;
const CONTROL_SEQUENCE = /\\(?:[A-Za-z]+|[^A-Za-z\s])/y;
const MACRO_NAME = /^\\(?:[A-Za-z]+|[^A-Za-z\s])$/;

/** Reads the definitions of a TeX file. A definition that can't be read is reported, and the others count. */
export function parseMathMacros(source: unknown): ParsedMacros {
  const text = stripTexComments(String(source ?? ""));
  const macros = new Map<string, string>();
  const errors: MacroError[] = [];
  COMMAND.lastIndex = 0;
  for (let match = COMMAND.exec(text); match; match = COMMAND.exec(text)) {
    const command = match[1]!;
    const after = COMMAND.lastIndex;
    const definition = command.endsWith("def")
      ? parseDefDefinition(text, after)
      : parseNewcommandDefinition(text, after);
    if (!definition) {
      errors.push({ index: match.index, message: `Malformed \\${command} at offset ${match.index}` });
      // The search goes on right behind the command word, so a broken definition hides none that
      // follow it.
      continue;
    }
    const { name, body, end } = definition;
    if (MACRO_NAME.test(name)) macros.set(name, command === "DeclareMathOperator" ? `\\operatorname{${body}}` : body);
    else {
      const message = `Invalid macro name "${name}" for \\${command} at offset ${match.index}`;
      errors.push({ index: match.index, message });
    }
    // Jumps over the body, so definitions inside it don't count as macros of the file.
    COMMAND.lastIndex = end;
  }
  return { macros: Object.fromEntries(macros), errors };
}

export function stripTexComments(text: string): string {
  // A backslash is taken together with the next character, so `\%` stays, while in `\\%` the
  // percent sign begins a comment.
  return text.replace(/\\[\s\S]|%[^\n\r]*/g, (found) => (found.startsWith("%") ? "" : found));
}

export function readBraceGroup(text: string, index: number): { content: string; end: number } | null {
  if (text[index] !== "{") return null;
  let depth = 1;
  for (let at = index + 1; at < text.length; at += 1) {
    // An escaped brace doesn't count toward the depth.
    if (text[at] === "\\") at += 1;
    else if (text[at] === "{") depth += 1;
    else if (text[at] === "}") {
      depth -= 1;
      if (depth === 0) return { content: text.slice(index + 1, at), end: at + 1 };
    }
  }
  return null;
}

export function parseNewcommandDefinition(text: string, index: number): Definition | null {
  let at = skipSpace(text, index);
  const group = text[at] === "{" ? readBraceGroup(text, at) : null;
  // A name in braces isn't checked here: `{word}` comes back as it is, and the caller reports it
  // as invalid.
  const name = group ? group.content.trim() : text[at] === "{" ? null : readControlSequence(text, at);
  if (name === null) return null;
  at = skipSpace(text, group ? group.end : at + name.length);
  if (text[at] === "[") {
    const close = text.indexOf("]", at);
    // The count must be digits, but it is not kept.
    if (close < 0 || !/^\d+$/.test(text.slice(at + 1, close).trim())) return null;
    at = skipSpace(text, close + 1);
    // A default for an argument, which the typesetter doesn't know.
    if (text[at] === "[") return null;
  }
  const body = readBraceGroup(text, at);
  return body && { name, body: body.content, end: body.end };
}

/** `\def\name#1#2{…}`. Text between the arguments is no part of what the typesetter takes. */
function parseDefDefinition(text: string, index: number): Definition | null {
  const start = skipSpace(text, index);
  const name = readControlSequence(text, start);
  if (name === null) return null;
  // This matches even nothing, so `lastIndex` ends where the body must begin: in `\def\half#1{…}`
  // the name ends at 9, and `#1` moves it to 11.
  const parameters = /(?:\s*#\d)*\s*/y;
  parameters.lastIndex = start + name.length;
  parameters.test(text);
  const body = readBraceGroup(text, parameters.lastIndex);
  return body && { name, body: body.content, end: body.end };
}

function readControlSequence(text: string, index: number): string | null {
  CONTROL_SEQUENCE.lastIndex = index;
  return CONTROL_SEQUENCE.exec(text)?.[0] ?? null;
}

function skipSpace(text: string, index: number): number {
  let at = index;
  while (/\s/.test(text[at] ?? "")) at += 1;
  return at;
}
