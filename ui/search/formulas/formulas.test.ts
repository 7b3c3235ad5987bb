import { describe, expect, it } from "vitest";
import type { PropertyDefinitions } from "../../note/properties/definition";
import { evaluateCalculatedProperty, findCalculatedPropertyCycle, MAX_CALCULATED_DEPTH } from "./calculated";
import { compileFormula } from "./compile";
import type { FormulaOptions } from "./formula";
import { formulaString } from "./tokenize";

const note: Record<string, unknown> = {
  tags: ["Work", "", "Home"],
  due: "2024-05-20",
  estimate: "12",
  it: "it's",
};
const row = { getProp: (name: string) => note[name] ?? "" };

function run(text: string, options: FormulaOptions = {}) {
  const formula = compileFormula(text, { mode: "property" });
  if (!formula.ok) return formula.error;
  const result = formula.evaluate(row, { today: "2024-05-10", ...options });
  return result.ok ? result.value : result.error;
}

it.each([
  ["1 + 2 * 3", 7],
  ["(1 + 2) * 3", 9],
  ["-2 * 3", -6],
  ["--1", 1],
  ["10 - 4 - 3", 3],
  ["8 / 4 / 2", 1],
  [".5 + 1.", 1.5],
  ["10 / 0", "Division by zero"],
  ["round(2.5)", 3],
  ["round(-2.5)", -2],
  ["round(1.005, 2)", 1.01],
  ["round(1, 11)", "round() digits must be between 0 and 10"],
  ["'10' > '9'", true],
  ["date('2024-05-01') < '2024-06-01'", true],
  ["'2024-05-01 plan' == '2024-05-01 notes'", true],
  ["'abc' == 1", false],
  ["prop('missing') == ''", true],
  [`'it\\'s' == prop(${formulaString("it")})`, true],
  ["contains('Hello World', 'world')", true],
  ["contains(prop('tags'), 'work')", false],
  ["contains(prop('tags'), 'Work')", true],
  ["count(prop('tags'))", 2],
  ["length(prop('tags'))", 3],
  ["join(prop('tags'), ' / ')", "Work / Home"],
  ["if(true, 1, 1 / 0)", 1],
  ["coalesce(prop('missing'), 'x', 1 / 0)", "x"],
  ["max(prop('estimate'), 3, prop('missing'))", 12],
  ["min(prop('missing'))", null],
  ["prop('it') * 2", null],
  ["daysUntil(prop('due'))", 10],
  ["daysBetween('2024-01-01', '2024-03-01')", 60],
  ["date('2024-02-30')", null],
  ["date('2024-05-01T18:30')", "2024-05-01"],
])("works out %s", (text, value) => {
  expect(run(text)).toEqual(value);
});

it.each([
  ["", "Empty expression"],
  ["'abc", "Unterminated string"],
  ["'abc\\", "Unterminated string escape"],
  ["a = 1", 'Unexpected character "="'],
  ["status", "Expected ("],
  ["True", "Expected ("],
  ["(1", "Expected )"],
  ["1 +", "Unexpected token eof"],
  ["1 > 0 2 > 1", "Unexpected token number"],
  ["prop(1)", "prop() requires a string literal"],
  ["constructor()", "Unknown function constructor()"],
  ["today(1)", "Invalid argument count for today()"],
  ["lookup('a', '')", "lookup() arguments cannot be empty"],
  ["rollup('Tasks', '', 'sum')", "rollup() needs a field for sum"],
  ["rollup('Tasks', 'Estimate', 'median')", 'rollup() does not know the calculation "median"'],
  [`${"(".repeat(100_000)}1`, "The expression is nested too deeply"],
  [`1${" + 1".repeat(100_000)}`, "The expression is nested too deeply"],
])("refuses %.40s", (text, error) => {
  expect(compileFormula(text, { mode: "property" })).toMatchObject({ ok: false, error });
});

it("refuses to compare what can't be compared, when asked to be strict", () => {
  const strict = { strictComparisons: true };
  expect(run("prop('missing') == 1", strict)).toBe("Cannot compare empty values");
  expect(run("'abc' == 1", strict)).toBe("Cannot compare incompatible values");
  expect(run("prop('tags') == 'Work'", strict)).toBe("Cannot compare incompatible values");
  expect(run("prop('estimate') > 3", strict)).toBe(true);
});

it.each([
  "prop('it') == 'it\\'s'",
  "prop('it') == 'other'",
  "prop('missing') == 'it'",
  "prop('tags') == 'Work'",
  "prop('due') == '2024-05-20'",
  "prop('estimate') == '12.0'",
  "prop('estimate') > 3",
  "prop('missing') < 3",
  "contains(prop('tags'), 'Work')",
  "prop('estimate') - 12",
  "1 / 0 == 1",
])("says of a note whether %s holds, as working it out would", (text) => {
  const formula = compileFormula(text);
  if (!formula.ok) throw new Error(formula.error);
  const strict = { strictComparisons: true };
  expect(formula.holds(row, strict)).toBe(formula.evaluate(row, strict).value === true);
});

it("tells what a formula depends on, even one that doesn't compile", () => {
  expect(compileFormula("daysUntil(prop('due')) + prop('due')")).toMatchObject({
    dependencies: ["due"],
    dependsOnCurrentDay: true,
    dependsOnToday: true,
  });
  expect(compileFormula("daysBetween(prop('a'), prop('b'))").dependsOnToday).toBe(false);
  expect(compileFormula("prop('a') && prop(\"b\")").dependencies).toEqual(["a", "b"]);
});

it("keeps relations to calculated properties", () => {
  expect(compileFormula("lookup('Project', 'Owner')", { mode: "property" }).relations).toEqual([
    { kind: "lookup", path: ["Project", "Owner"] },
  ]);
  expect(compileFormula("lookup('Project', 'Owner')").error).toBe("lookup() is not available in search filters");
});

describe("calculated properties", () => {
  const calculated = (expressions: Record<string, string>): PropertyDefinitions =>
    Object.fromEntries(
      Object.entries(expressions).map(([key, expression]) => [key, { type: "calculated", expression }]),
    );
  const evaluate = (defs: PropertyDefinitions, key: string, getValue: (name: string) => unknown = () => null) =>
    evaluateCalculatedProperty(key, defs[key]!, { defs, getValue });

  it("read each other, each worked out once", () => {
    const defs = calculated({ total: "prop('net') + prop('net') * 0.1", net: "prop('price') * 2" });
    const read: string[] = [];
    const getValue = (name: string) => read.push(name) * 50;
    expect(evaluate(defs, "total", getValue)).toMatchObject({ ok: true, value: 110 });
    expect(read).toEqual(["price"]);
  });

  it("end with an error where they join each other's texts to one that nobody can hold", () => {
    const names = Array.from({ length: 20 }, (_, index) => `p${index}`);
    const tenTimes = (name: string) => Array(10).fill(`prop('${name}')`).join(", ");
    const defs = calculated({
      ...Object.fromEntries(names.slice(1).map((name, index) => [name, `concat(${tenTimes(names[index]!)})`])),
      p0: "'0123456789'",
      separated: `join(prop('tags'), concat(${tenTimes("p2")}))`,
    });
    expect(JSON.stringify(defs).length).toBeLessThan(6000);
    expect(evaluate(defs, "p2").value).toHaveLength(1000);
    expect(evaluate(defs, "p19").error).toBe("The text is too long");
    expect(evaluate(defs, "separated", () => ["a", "b", "c"]).error).toBe("The text is too long");
  });

  it("report a circle from its outermost member", () => {
    const defs = calculated({ a: "prop('b') + 1", b: "prop('a') * 2" });
    expect(evaluate(defs, "a").error).toBe("Circular calculated properties: a → b → a");
    expect(findCalculatedPropertyCycle("a", "prop('b') + 1", defs)).toEqual(["a", "b", "a"]);
    expect(findCalculatedPropertyCycle("x", "prop('y')", defs)).toBeNull();
  });

  it("stand on each other up to a limit", () => {
    const chain = (length: number) =>
      calculated(
        Object.fromEntries(
          Array.from({ length }, (_, index) => [`p${index}`, index + 1 === length ? "1" : `prop('p${index + 1}')`]),
        ),
      );
    expect(evaluate(chain(MAX_CALCULATED_DEPTH), "p0").value).toBe(1);
    expect(evaluate(chain(MAX_CALCULATED_DEPTH + 1), "p0").error).toBe(
      `Calculated properties nest more than ${MAX_CALCULATED_DEPTH} deep`,
    );
  });
});
