/*
 * Tests the query language from text to result. A text goes through parseSearchQuery, and the
 * tree, diagnostics, execution mode and flat lists that come out are compared with what is
 * expected. Trees are compared as short texts made by sketch, which leaves out ranges and quoting.
 * The later tests write a tree with serializeQueryAst and parse the outcome again, to see that the
 * written form is stable. Property names are not installed here, so a name such as Rating is read
 * as a custom field.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { collectPositiveTagsAndMentions, isMetadataOnlyExpression, namesOnlySearchExpression } from "./inspect";
import { getCompiledSearchPredicatePlan, parseSearchQuery } from "./parse";
import { ftsExpressionText, textOnlyFtsExpression } from "./projection";
import type { ParsedSearchQuery, SearchQueryNode } from "./query";
import { quoteQueryValue, serializeQueryAst } from "./write";

/**
 * Drops the diagnostics, so a faulty query gives a tree here as well.
 */
const treeOf = (text: string) => parseSearchQuery(text).expression;

/** A tree as a short text: and(a, not(tag=x)). */
function sketch(node: SearchQueryNode | null): string {
  if (!node) return "nothing";
  switch (node.type) {
    case "and":
    case "or":
      return `${node.type}(${node.children.map(sketch).join(", ")})`;
    case "not":
      return `not(${sketch(node.child)})`;
    case "text":
      return node.value;
    case "phrase":
      return `'${node.value}'`;
    case "presence":
      return `has(${node.field})`;
    case "link":
      return `link(${node.value})`;
    case "predicate":
      return `where(${node.expression})`;
    case "metadata":
    case "date-overlap":
      // The second operand follows a bar: `rating:1..5` has the operator `..`, value 1 and value2
      // 5, and becomes `custom:rating..1|5`.
      return `${node.field}${node.op}${node.value}${node.value2 === undefined ? "" : `|${node.value2}`}`;
    default:
      // These nodes have no field, so their type stands in its place, as in `mention=ann`.
      return `${node.type}${node.op}${node.value}`;
  }
}

// Words side by side bind tighter than OR, so `a b OR c` is or(and(a, b), c). A lower-case `and`
// is an ordinary word, and in `--c` the first minus negates while the second stays in the text.
it.each([
  ["  ", "nothing"],
  ["a b OR c", "or(and(a, b), c)"],
  ["a (b OR c)", "and(a, or(b, c))"],
  ["NOT a b", "and(not(a), b)"],
  ["-(a OR b) --c", "and(not(or(a, b)), not(-c))"],
  ["a and b", "and(a, and, b)"],
  ['-tag:"a b"', "not(tag=a b)"],
  ['path:~"My notes"', "path~My notes"],
  ["Status:todo Rating:>=3", "and(status=todo, custom:Rating>=3)"],
  ["rating:1..5 size:s..l", "and(custom:rating..1|5, custom:size=s..l)"],
  ["due:after:Today created:between:2024..today", "and(due>Today, created..2024|today)"],
  ["occurs:thisweek", "occurs=thisweek"],
  ["@ann #work/home #1", "and(mention=ann, tag=work/home, #1)"],
  ["https://example.org/a Todo: 12:30", "and(https://example.org/a, Todo:, 12:30)"],
  ["größe:~x", "custom:größe~x"],
  ["linkedfrom:this -has:tag", "and(link(this), not(has(tag)))"],
  ["where:\"prop('a') > 1\"", "where(prop('a') > 1)"],
])("reads %s", (text, tree) => {
  const parsed = parseSearchQuery(text);
  // Warnings count here too, not just errors.
  expect(parsed.diagnostics).toEqual([]);
  expect(sketch(parsed.expression)).toBe(tree);
});

// Places are offsets into the text with the end left out: in `a AND` the operator covers 2 to 5.
// The order of the diagnostics is part of what is expected.
it.each<[string, string, [code: string, start: number, end: number][]]>([
  ['"abc', "'abc'", [["unclosed-quote", 0, 4]]],
  ["()", "nothing", [["empty-group", 0, 2]]],
  [
    "(",
    "nothing",
    [
      ["unclosed-group", 0, 1],
      ["empty-group", 0, 1],
    ],
  ],
  ["a ) b", "and(a, b)", [["unexpected-rparen", 2, 3]]],
  ["a AND", "a", [["missing-operand", 2, 5]]],
  ["a OR OR b", "or(a, b)", [["missing-operand", 5, 7]]],
  ["NOT", "nothing", [["missing-operand", 0, 3]]],
  ["a sort:size", "a", [["invalid-sort", 2, 11]]],
  ["(a sort:title)", "a", [["sort-in-group", 3, 13]]],
  ['where: "1"', "where(1)", [["invalid-where-syntax", 0, 10]]],
  ['where:"1""2"', "where(1)", [["invalid-where-syntax", 0, 12]]],
  ['"where:1"', "where(1)", [["invalid-where-syntax", 0, 9]]],
  [
    'where:"x" where:"x"',
    "and(where(x), where(x))",
    [
      ["invalid-where-expression", 7, 8],
      ["invalid-where-expression", 17, 18],
    ],
  ],
  ["due:2024-02..2024-01", "due..2024-02|2024-01", [["invalid-date-range", 0, 20]]],
  ["due:soon", "due=soon", [["invalid-date-operand", 0, 8]]],
  ["a status:", "and(a, status=)", [["missing-value", 2, 9]]],
  ["x:>y", "custom:x>y", [["invalid-number-operand", 0, 4]]],
])("says what is wrong with %s, and where", (text, tree, found) => {
  const parsed = parseSearchQuery(text);
  expect(parsed.diagnostics.map(({ code, start, end }) => [code, start, end])).toEqual(found);
  expect(sketch(parsed.expression)).toBe(tree);
  // The tree is there for an editor, but one error is enough to keep the query from being run.
  expect(parsed.execution.mode).toBe("invalid");
});

it.each([
  ["price:>1,250", "price:>1250 or price:>1.250"],
  ["price:1,5..2,000", "price:1,5..2000 or price:1,5..2.000"],
])("asks which number is meant in %s", (text, ways) => {
  expect(parseSearchQuery(text).diagnostics.map(({ message }) => message)).toEqual([
    `${text} can mean two numbers. Write ${ways}`,
  ]);
  // Both ways of writing it must parse without complaint, or the advice would lead into the next
  // error.
  for (const way of ways.split(" or ")) expect(parseSearchQuery(way).diagnostics).toEqual([]);
});

// After a month means after its last day, so `deadline:>2024-05` is compared with 2024-05-31.
it.each([
  ["start:>end+1", `where:"prop('start') > prop('end') + 1"`],
  ["spent:>=budget", `where:"prop('spent') >= prop('budget')"`],
  ["deadline:<2024-05-01", `where:"prop('deadline') < '2024-05-01'"`],
  ["deadline:>2024-05", `where:"prop('deadline') > '2024-05-31'"`],
  ["deadline:>=today", `where:"prop('deadline') >= today()"`],
])("offers what %s probably means", (text, meant) => {
  expect(parseSearchQuery(text).diagnostics[0]?.message).toContain(`Did you mean ${meant}?`);
  expect(parseSearchQuery(meant).diagnostics).toEqual([]);
});

it("says how to ask for a range of days, and still looks for texts that read like one", () => {
  // The range ends with a month, so the proposal runs to its last day, 2027-01-31. A warning
  // leaves the mode at legacy, and the condition stays a comparison with the text as written.
  const { diagnostics, execution, expression } = parseSearchQuery("when:2026-12-01..2027-01 tag:a");
  expect(diagnostics).toMatchObject([{ severity: "warning", start: 0, end: 24 }]);
  const meant = `where:"prop('when') >= '2026-12-01'" where:"prop('when') <= '2027-01-31'"`;
  expect(diagnostics[0]?.message).toContain(meant);
  expect(parseSearchQuery(meant).diagnostics).toEqual([]);
  expect([sketch(expression), execution.mode]).toEqual(["and(custom:when=2026-12-01..2027-01, tag=a)", "legacy"]);
  expect(parseSearchQuery("song:a..b").diagnostics).toEqual([]);
});

// Each piece opens one more level, far beyond MAX_QUERY_DEPTH. The parser has to stop before the
// call stack runs out, and the levels left open must not add diagnostics of their own.
it.each(["(", "NOT ", "- "])("survives a hundred thousand times %j", (piece) => {
  const { diagnostics, execution } = parseSearchQuery(`${piece.repeat(100_000)}a`);
  expect(diagnostics.map(({ code }) => code)).toEqual(["nested-too-deeply"]);
  expect(execution.mode).toBe("invalid");
});

it("takes the last sort of several", () => {
  expect(parseSearchQuery("a sort:title sort:Modified").sort).toBe("modified");
  // Relevance is expressed by null, and as the last sort it also cancels the title sort before it.
  expect(parseSearchQuery("a sort:title sort:relevance").sort).toBeNull();
});

it("checks conditions of a query that was put together elsewhere", () => {
  // The copy is a new object, so the WeakMap of plans doesn't know it and the conditions are
  // compiled on request. Its own diagnostics array keeps the new error out of the first query.
  const parsed: ParsedSearchQuery = { ...parseSearchQuery("a"), diagnostics: [] };
  // The node comes from a well-formed condition because compileWherePredicates skips those that
  // aren't quoted and closed.
  const expression = { ...treeOf('where:"1"'), expression: "1 +" } as SearchQueryNode;
  const built = { ...parsed, expression, ast: expression };
  expect(getCompiledSearchPredicatePlan(built).get("1 +")?.ok).toBe(false);
  // The mode changes on the object itself during the call above, so this has to be checked after
  // it.
  expect(built.execution.mode).toBe("invalid");
});

describe("the flat form", () => {
  it("holds a plain list of conditions", () => {
    const parsed = parseSearchQuery('tag:a -status:done -has:due one "two ""');
    // A negated comparison stays in the same list with a flag, whereas a negated has: moves to a
    // list of its own.
    expect(parsed.filters.map(({ field, negate }) => [field, negate])).toEqual([
      ["tag", false],
      ["status", true],
    ]);
    expect(parsed.notHas).toEqual(["due"]);
    expect(parsed.ftsExpr).toBe('"one" AND "two "');
  });

  // An OR of words fits because the full-text expression can hold it; an OR of tags has no place
  // in the lists. `occurs:` needs the tree even in a plain list, since projectLeafIntoFilters
  // doesn't take date-overlap nodes.
  it.each([
    ["a OR b -c", "legacy"],
    ["tag:a OR tag:b", "ast-required"],
    ["NOT (tag:a tag:b)", "ast-required"],
    ["a occurs:today", "ast-required"],
  ])("says whether it suffices for %s", (text, mode) => {
    expect(parseSearchQuery(text).execution.mode).toBe(mode);
  });

  it("asks the full-text index for the words alone, each as it stands", () => {
    // The tag yields no text and falls out of the AND. The OR keeps its parentheses because it is
    // looser than the AND around it.
    expect(ftsExpressionText(treeOf("c++ tag:x (foo-bar OR title:near)"))).toBe(
      '"c++" AND ("foo-bar" OR title : "near")',
    );
    expect(ftsExpressionText(treeOf("tag:x"))).toBeNull();
    // `title:~b` is left out because its operator isn't `=`; ftsExpressionText would have kept it.
    expect(textOnlyFtsExpression(treeOf("a title:~b"))).toBe('"a"');
  });
});

it.each([
  ["x (a OR b)", "x AND (a OR b)"],
  ["-(a b) c", "NOT (a AND b) AND c"],
  ["due:AFTER:Today+1W", "due:>today+1w"],
  ["occurs:between:2024-05..thisweek", "occurs:2024-05..thisweek"],
  ['Area:~"deep work" path:"a/b"', 'Area:~"deep work" AND path:"a/b"'],
  ['"say \\"hi\\" \\\\o/"', '"say \\"hi\\" \\\\o/"'],
  ["--a", 'NOT "-a"'],
  ["rating:1..5 @ann", "rating:1..5 AND mention:ann"],
])("writes %s so that it reads back the same", (text, written) => {
  const tree = treeOf(text);
  expect(serializeQueryAst(tree)).toBe(written);
  // Texts are compared, not trees: ranges shift, and the word `-a` comes back as a phrase.
  expect(serializeQueryAst(treeOf(written))).toBe(written);
});

it("writes every query that it understands so that it reads back the same", () => {
  const words = [
    "a",
    "AND",
    "OR",
    "NOT",
    "-",
    "--x",
    "x:",
    ":",
    "http://a",
    "@ann",
    "#t",
    '"p q"',
    '"',
    "\\",
    "(",
    ")",
  ];
  const fields = ["tag:x", "tag:~", "due:today", "due:2024..today", "occurs:", "thisweek", "x:>3", "x:1..2", "has:x"];
  // The blank is listed twice to be drawn more often. Without blanks the pieces run together into
  // one long word.
  const piece = fc.constantFrom(...words, ...fields, " ", " ", "..", ">", "~");
  fc.assert(
    fc.property(fc.array(piece, { maxLength: 14 }), (pieces) => {
      const parsed = parseSearchQuery(pieces.join(""));
      // A faulty query carries no promise of reading back the same.
      if (parsed.execution.mode === "invalid") return;
      const written = serializeQueryAst(parsed.expression);
      const again = parseSearchQuery(written);
      expect(again.diagnostics.filter(({ severity }) => severity === "error")).toEqual([]);
      expect(serializeQueryAst(again.expression)).toBe(written);
    }),
    { numRuns: 2000 },
  );
});

// A value that begins like an operator needs quotes, or `path:~Archive` would ask for paths that
// contain Archive.
it.each([
  ["~Archive", '"~Archive"'],
  ["$$", '"$$"'],
  ["<1h", '"<1h"'],
  ["In review", '"In review"'],
  ["Home", "Home"],
  // Offered as an example of a comparison.
  [">=100", ">=100"],
])("asks for the value %s itself", (value, written) => {
  expect(quoteQueryValue(value)).toBe(written);
  expect(treeOf(`path:${written}`)).toMatchObject({ op: "=", value });
});

it("tells what a query needs", () => {
  expect(sketch(namesOnlySearchExpression(treeOf('"a b" -c tag:x')))).toBe("and(title~a b, not(title~c), tag=x)");
  // `title:~a` counts as metadata, but `title:a` is a question for the full-text index.
  expect(isMetadataOnlyExpression(treeOf("NOT tag:x title:~a"))).toBe(true);
  expect(isMetadataOnlyExpression(treeOf("tag:x title:a"))).toBe(false);
  // Two negations cancel out, so the mention counts as positive, while the tag under a single
  // minus is left out.
  expect(collectPositiveTagsAndMentions(treeOf("tag:a -tag:b NOT NOT mention:c"))).toEqual({
    tags: ["a"],
    mentions: ["c"],
  });
});
