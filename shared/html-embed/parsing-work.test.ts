/*
 * Holds the estimate of parsing effort to both sides: a large page that leaves out end tags
 * passes, pages that pile up open elements do not.
 */
import { expect, it } from "vitest";
import { isParsedSoon } from "./parsing-work";

it("takes large pages for harmless, also when they close nothing that ends by itself", () => {
  const row = '<tr><td class="a"><b>One</b> <a href="b">two</a><br><img src="c"><td><ul><li>Three<li>four</ul>\n';
  expect(isParsedSoon(`<!doctype html><div><table>${row.repeat(10_000)}</table><p>Five<p>six</div>`)).toBe(true);
});

// Each open format adds 1 to every later tag, so "formats" passes 500,000 at its 1,000th tag.
it.each([
  ["blocks", "<div>".repeat(300_000)],
  ["templates", "<template>".repeat(40_000)],
  ["formats", "<i><b><u>".repeat(20_000)],
  ["formats that come again in each paragraph", "<b id=1><b id=2><b id=3>".repeat(100) + "<p>x</p>".repeat(100_000)],
])("refuses a page of open elements: %s", (_, html) => {
  expect(isParsedSoon(html)).toBe(false);
});
