import { expect, it } from "vitest";
import { shiftHeadingLevels } from "./heading-moves";

const body = "# Top\n## Aims ^a1\n```sh\n# a comment\n```\n### Near\r\n###### Deep\n## Next";

it.each([
  ["raised", 1, 2, -1, "# Top\n# Aims ^a1\n```sh\n# a comment\n```\n## Near\r\n##### Deep\n## Next"],
  ["lowered no further than there are levels", 5, 3, 1, body.replace("### Near", "#### Near")],
  ["refused above the top", 0, 1, -1, null],
  ["refused below the last level", 6, 6, 1, null],
] as const)("a heading is moved with all below it: %s", (_, lineStart, level, step, expected) => {
  expect(shiftHeadingLevels(body, { lineStart, level }, step)).toBe(expected);
});
