// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { sanitizeSvgElement } from "./sanitize-svg";

/**
 * Gives back only what is inside the drawing, so the attributes of the svg element itself don't
 * show in a result.
 */
function clean(inner: string): string {
  const holder = document.createElement("div");
  holder.innerHTML = `<svg xmlns="http://www.w3.org/2000/svg">${inner}</svg>`;
  return sanitizeSvgElement(holder.querySelector("svg")!).innerHTML;
}

// Each row holds a name, what is given and what is left. In the cursor row, \72 is the CSS escape
// for "r", so the value has to be unescaped before "url(" can be found in it.
it.each([
  ["a script", "<g><script>alert(1)</script></g>", "<g></g>"],
  ["an event", '<rect onload="alert(1)" width="5"></rect>', '<rect width="5"></rect>'],
  ["a picture of the web", '<image href="https://evil.example/x.png"></image>', "<image></image>"],
  ["a style that loads", '<rect style="fill:url(https://evil.example)"></rect>', "<rect></rect>"],
  ["an attribute that loads", '<rect cursor="u\\72l(https://evil.example)"></rect>', "<rect></rect>"],
  ["a link that runs", '<a href="javascript:alert(1)"></a>', "<a></a>"],
])("removes %s", (_, given, left) => {
  expect(clean(given)).toBe(left);
});

// The other side of the rule: too strict a filter would fail here. The link also gains its rel.
it("keeps references within the drawing, pictures it carries and links to the web", () => {
  const kept = clean(
    '<rect fill="url(#shade)"></rect><image href="data:image/png;base64,AAAA"></image><a href="https://example.com"></a>',
  );
  expect(kept).toContain('fill="url(#shade)"');
  expect(kept).toContain('href="data:image/png;base64,AAAA"');
  expect(kept).toContain('href="https://example.com" rel="noopener noreferrer"');
});
