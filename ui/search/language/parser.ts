/*
 * Turns the tokens of a query into a tree by recursive descent. parse calls parseOr, which calls
 * parseAnd, then parseUnary, then parsePrimary, so OR binds loosest and a negation tightest. The
 * methods share one position in the token list, and what a method takes is gone for its callers. A
 * fault goes into the diagnostics array of the caller, the method returns what it has or null, and
 * join leaves the nulls out. The position is never set back to the start, so an instance is good
 * for one call of parse.
 */
import { inlineMentionPattern, inlineTagPattern } from "../../note/text/inline-tags";
import { FIELD_WORD } from "./field-values";
import { isBuiltInField, readFieldWord, takesQuotedOperator } from "./field-words";
import { isPropertyName, type PropertyNames } from "./property-names";
import type { JunctionNode, PredicateNode, QueryDiagnostic, SearchQueryNode, TextRange } from "./query";
import { type QueryToken, queryError } from "./tokenize";

/** More levels than people write, and few enough to walk without exhausting the stack. */
const MAX_QUERY_DEPTH = 200;

/**
 * Finds a condition quoted as a whole, as in `"where:1"`. The length of the match is also what
 * gets cut off in front of the expression.
 */
const WHERE_PHRASE = /^where\s*:/i;

/**
 * Builds the tree of a query. It reports what it can't make sense of and reads on, so that an editor has a tree
 * for the rest.
 */
export class SearchQueryParser {
  /**
   * Index of the next token to take. It moves forward, except where parseQuotedField takes a step
   * back.
   */
  private position = 0;
  /**
   * Number of open groups and negations, kept by nested.
   */
  private depth = 0;
  private hasGivenUp = false;

  constructor(
    private readonly tokens: readonly QueryToken[],
    private readonly diagnostics: QueryDiagnostic[],
    private readonly isProperty: PropertyNames = isPropertyName,
  ) {}

  /** The root, or null for a query without terms. */
  parse(): SearchQueryNode | null {
    const parts = [this.parseOr()];
    // parseOr can stop early. In `a OR OR OR b` it takes two operators, finds no right side and
    // returns a; the third OR is reported here, and b is joined with an AND.
    for (let token = this.peek(); token; token = this.peek()) {
      if (token.type === "rparen") {
        this.advance();
        this.report("unexpected-rparen", "Closing parenthesis has no matching opening parenthesis.", token);
      } else if (isOperator(token)) {
        this.advance();
        this.reportLoneOperator(token);
      } else {
        const part = this.parseOr();
        if (!part) this.advance();
        parts.push(part);
      }
    }
    return join("and", parts);
  }

  parseOr(): SearchQueryNode | null {
    const parts = [this.parseAnd()];
    // Further operands go into the same list, so `a OR b OR c` is one node with three children.
    for (let token = this.peek(); token && isWord(token, "OR"); token = this.peek()) {
      this.advance();
      const right = this.parseAnd();
      if (!right) {
        this.report("missing-operand", "Something has to stand after OR.", token);
        break;
      }
      parts.push(right);
    }
    return join("or", parts);
  }

  parseAnd(): SearchQueryNode | null {
    const parts = [this.parseUnary()];
    // AND is optional: whatever can start an operand continues the list.
    for (let token = this.peek(); token; token = this.peek()) {
      if (isWord(token, "AND")) {
        this.advance();
        if (!startsOperand(this.peek())) {
          this.report("missing-operand", "Something has to stand after AND.", token);
          // The token behind the AND has not been taken, so the loop looks at it next. In `a AND
          // OR b` it is the OR, which ends this list, and parseOr goes on to build or(a, b).
          continue;
        }
      } else if (!startsOperand(token)) {
        break;
      }
      parts.push(this.parseUnary());
    }
    return join("and", parts);
  }

  parseUnary(): SearchQueryNode | null {
    const token = this.peek();
    if (token?.type !== "word") return this.parsePrimary();
    // A minus is a token of its own in front of a group, as in `-(a OR b)`, or when a blank
    // follows it.
    const isMinus = token.value === "-";
    if (token.value === "NOT" || isMinus) {
      this.advance();
      // The operand is one unary term, so `NOT a b` negates a alone. Every NOT in a chain is a
      // further call, which is why it counts towards the depth.
      const child = this.nested(token, () => this.parseUnary());
      if (child) return { type: "not", child, range: this.rangeFrom(token) };
      this.report(
        "missing-operand",
        isMinus ? "Something has to stand after the minus sign." : "Something has to stand after NOT.",
        token,
      );
      return null;
    }
    if (!token.value.startsWith("-")) return this.parsePrimary();
    // The word has to be taken first, because parseWordToken looks at the token behind it for a
    // quoted value.
    this.advance();
    const value = token.value.slice(1);
    // One minus is cut off and the rest is read as a word, so `--c` negates the text `-c`. The
    // start moves by one to keep ranges in line with the shortened word; the range of the negation
    // includes the minus.
    const child = this.parseWordToken({ ...token, raw: value, value, start: token.start + 1 });
    return child && { type: "not", child, range: this.rangeFrom(token) };
  }

  parsePrimary(): SearchQueryNode | null {
    const token = this.peek();
    // A closing parenthesis is left where it is, for parseGroup or parse to deal with.
    if (!token || token.type === "rparen") return null;
    this.advance();
    if (token.type === "lparen") return this.parseGroup(token);
    const range = rangeOf(token);
    if (token.type === "phrase") {
      // Has to come before the phrase is returned, since `"due date":today` also begins with one.
      const field = this.parseQuotedField(token);
      if (field) return field;
      const prefix = WHERE_PHRASE.exec(token.value)?.[0];
      if (prefix === undefined) return { type: "phrase", value: token.value, range };
      this.reportWhereForm(range);
      const closed = token.closed === true;
      const expression = token.value.slice(prefix.length);
      return { type: "predicate", expression, quoted: false, closed, range, expressionRange: insideQuotes(token) };
    }
    if (isOperator(token)) {
      this.reportLoneOperator(token);
      return null;
    }
    return this.parseWordToken(token);
  }

  /** Reads a word that has been taken, with the phrase that belongs to it. */
  parseWordToken(token: QueryToken): SearchQueryNode | null {
    const { value: written } = token;
    // A word that doesn't match leaves sourceField undefined and goes on to the readings below.
    const [, sourceField, text = ""] = FIELD_WORD.exec(written) ?? [];
    if (sourceField !== undefined && this.isField(sourceField)) {
      const key = sourceField.toLowerCase();
      if (key === "where") return this.parseWherePredicateToken(token, text);
      // parseSearchQuery has extractSortDirective go over the tokens first, so what still arrives
      // here is a sort with a minus in front.
      if (key === "sort") {
        this.report("invalid-sort", "sort: cannot be negated.", token);
        return null;
      }
      const field = this.parseFieldValue(sourceField, text, token);
      if (field) return field;
    }
    // Comes after the short name, so when a property is called a, `a:b:c` asks it for `b:c`.
    const name = this.longNameIn(written);
    // The name and its colon are skipped: `og:title` has 8 characters, so in `og:title:Sea` the
    // value starts at 9.
    const field = name === null ? null : this.parseFieldValue(name, written.slice(name.length + 1), token);
    if (field) return field;
    const range = rangeOf(token);
    // A tag or mention as notes have it asks for the notes that have it.
    const mention = wholeMatch(inlineMentionPattern, written);
    if (mention) return { type: "mention", op: "=", value: mention, quoted: false, range };
    const value = wholeMatch(inlineTagPattern, written);
    if (value) {
      return {
        type: "metadata",
        field: "tag",
        sourceField: "tag",
        custom: false,
        op: "=",
        value,
        quoted: false,
        range,
      };
    }
    return { type: "text", value: written, range };
  }

  /** The condition of a field whose name stands in quotes, as in `"due date":today`; null for a phrase. */
  private parseQuotedField(name: QueryToken): SearchQueryNode | null {
    const next = this.peek();
    // The colon must touch the closing quote. In `"due date" :x` the phrase stays a phrase.
    const isField = name.closed && next?.type === "word" && next.start === name.end && next.value.startsWith(":");
    if (!isField || isBuiltInField(name.value) || !this.isProperty(name.value)) return null;
    const { position } = this;
    this.advance();
    const field = this.parseFieldValue(name.value, next.value.slice(1), name);
    // With nothing behind the colon there is no condition. The colon goes back, so that the name
    // is read as a phrase and the colon as a word.
    if (!field) this.position = position;
    return field;
  }

  /** Reads what stands behind a field's colon, with the phrase that belongs to it. `start` is the field's first token. */
  private parseFieldValue(sourceField: string, text: string, start: QueryToken): SearchQueryNode | null {
    const phrase = this.shouldConsumeQuotedFieldValue(sourceField, text) ? this.advance() : undefined;
    // Must follow the line above, because rangeFrom ends at the last token taken.
    const range = this.rangeFrom(start);
    if (phrase) {
      // shouldConsumeQuotedFieldValue lets a phrase through for an empty text or one of these
      // three signs, so the cast holds.
      const quotedOperator = text === "" ? undefined : (text as "~" | "^" | "$");
      const word = { sourceField, text: phrase.value, quoted: true, range, ...(quotedOperator && { quotedOperator }) };
      return readFieldWord(word, this.diagnostics);
    }
    // "Todo:" at the end of a word is how people write, not a property without a value.
    if (text === "" && !isBuiltInField(sourceField)) return null;
    return readFieldWord({ sourceField, text, quoted: false, range }, this.diagnostics);
  }

  parseWherePredicateToken(token: QueryToken, text: string): PredicateNode {
    const phrase = this.peek()?.type === "phrase" ? this.advance() : undefined;
    // The exact form has nothing between colon and quote. In `where: "1"` the word ends at 6 and
    // the phrase starts at 7, so it is reported.
    let isExact = text === "" && phrase?.start === token.end;
    // Phrases that touch the first one are taken along but not used: `where:"1""2"` keeps the
    // expression 1, and the reported range covers all 12 characters.
    for (let end = phrase?.end; end !== undefined && this.peek()?.type === "phrase" && this.peek()?.start === end; ) {
      isExact = false;
      end = this.advance()?.end;
    }
    const range = phrase ? this.rangeFrom(token) : rangeOf(token);
    // Such a node has quoted set to false, and compileWherePredicates then passes over it, so one
    // mistake isn't reported twice.
    if (!isExact) this.reportWhereForm(range);
    return {
      type: "predicate",
      expression: text + (phrase?.value ?? ""),
      quoted: isExact,
      closed: phrase?.closed === true,
      range,
      expressionRange: phrase ? insideQuotes(phrase) : { start: token.end - text.length, end: token.end },
    };
  }

  /** Whether the phrase that comes next is the value of the field. */
  shouldConsumeQuotedFieldValue(sourceField: string, text: string): boolean {
    // The distance isn't checked, so unlike where: a field may have a blank before its quoted
    // value.
    if (this.peek()?.type !== "phrase") return false;
    return text === "" || (/^[~^$]$/.test(text) && takesQuotedOperator(sourceField));
  }

  peek(): QueryToken | undefined {
    return this.tokens[this.position];
  }

  advance(): QueryToken | undefined {
    const token = this.peek();
    if (token) this.position += 1;
    return token;
  }

  eof(): boolean {
    return this.position >= this.tokens.length;
  }

  private parseGroup(opening: QueryToken): SearchQueryNode | null {
    const next = this.peek();
    // Handled ahead of the rest so that the range covers both parentheses, 0 to 2 for `()`. A lone
    // `(` gets two reports further down, unclosed first and then empty.
    if (next?.type === "rparen") {
      this.advance();
      this.report("empty-group", "Parenthesized group is empty.", { start: opening.start, end: next.end });
      return null;
    }
    const inner = this.nested(opening, () => this.parseOr());
    if (this.peek()?.type === "rparen") this.advance();
    else this.report("unclosed-group", "Opening parenthesis is missing a closing parenthesis.", opening);
    if (!inner) this.report("empty-group", "Parenthesized group is empty.", opening);
    // The group leaves no node of its own; the parentheses survive in the shape of the tree.
    return inner;
  }

  /** Reads one level further down, or gives the query up when there are too many. */
  private nested(token: QueryToken, read: () => SearchQueryNode | null): SearchQueryNode | null {
    if (this.depth >= MAX_QUERY_DEPTH) {
      this.report("nested-too-deeply", "The query is nested too deeply.", token);
      // Set after the report, which would otherwise be swallowed as well.
      this.hasGivenUp = true;
      // With no tokens left, the loops of all open levels end and the calls return.
      this.position = this.tokens.length;
      return null;
    }
    this.depth += 1;
    const node = read();
    this.depth -= 1;
    return node;
  }

  private report(code: string, message: string, range: TextRange): void {
    // What the open levels miss then is no fault of their own.
    if (!this.hasGivenUp) this.diagnostics.push(queryError(code, message, range));
  }

  private reportLoneOperator(token: QueryToken): void {
    this.report("missing-operand", `Something has to stand before and after ${token.value}.`, token);
  }

  private reportWhereForm(range: TextRange): void {
    const message = 'where predicates must use the exact quoted form where:"expression".';
    this.report("invalid-where-syntax", message, range);
  }

  /** Whether a query can ask for what stands before a colon. */
  private isField(name: string): boolean {
    return isBuiltInField(name) || /^(?:where|sort)$/i.test(name) || this.isProperty(name);
  }

  /** The property whose name has colons of its own with which a word begins, as in `og:title:Sea`. */
  private longNameIn(word: string): string | null {
    // The first colon must not be followed by two slashes, which keeps web addresses out.
    if (!/^[\p{L}_][^:]*:(?!\/\/)/u.test(word)) return null;
    // Goes from the last colon to the left, so the longest name that is a property wins.
    for (let end = word.lastIndexOf(":"); end > 0; end = word.lastIndexOf(":", end - 1)) {
      const name = word.slice(0, end);
      if (name.includes(":") && this.isProperty(name)) return name;
    }
    return null;
  }

  /** From a token to the last one taken. */
  private rangeFrom({ start, end }: TextRange): TextRange {
    // The last token taken stands just before the position, so this has to be called after
    // everything that belongs to the node has been taken.
    return { start, end: this.tokens[this.position - 1]?.end ?? end };
  }
}

function wholeMatch(pattern: RegExp, word: string): string | undefined {
  // matchAll throws unless the pattern is global. Only the first match counts, and it has to cover
  // the whole word, so a tag inside a longer word doesn't make that word a tag.
  const [match] = word.matchAll(pattern);
  return match?.[0] === word ? match[1] : undefined;
}

function rangeOf({ start, end }: TextRange): TextRange {
  return { start, end };
}

function insideQuotes({ start, end, closed }: QueryToken): TextRange {
  // An unclosed phrase has no quote to cut off at its end. In `where:"x"` the phrase covers 6 to 9
  // and the expression 7 to 8.
  return { start: start + 1, end: closed ? end - 1 : end };
}

function isWord(token: QueryToken | undefined, word: string): boolean {
  // Case matters, and a quoted "AND" is a phrase, never an operator.
  return token?.type === "word" && token.value === word;
}

function isOperator(token: QueryToken): boolean {
  return isWord(token, "AND") || isWord(token, "OR") || isWord(token, "NOT");
}

function startsOperand(token: QueryToken | undefined): boolean {
  // NOT isn't excluded because it begins an operand itself.
  return token !== undefined && token.type !== "rparen" && !isWord(token, "AND") && !isWord(token, "OR");
}

function join(type: JunctionNode["type"], parts: readonly (SearchQueryNode | null)[]): SearchQueryNode | null {
  const children = parts.filter((part) => part !== null);
  // A junction has at least two children: a single part stands for itself, and no part gives null.
  return children.length > 1 ? { type, children } : (children[0] ?? null);
}
