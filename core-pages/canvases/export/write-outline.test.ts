/*
 * Pins the exact output of both outline writers for the same three items: a note with a fence, a
 * link without a title and a note without words.
 */
import { expect, it } from "vitest";
import { writeCanvasMarkdown, writeCanvasOpml } from "./write-outline";

/**
 * "^b1" stands outside the fence and is dropped, while "^2" inside it is code and stays. The
 * link's empty title makes its address the label.
 */
const items = [
  { title: 'Rain & "sun"', content: "Line ^b1\n```\nx ^2\n```\n\n<next>" },
  { title: "", content: "", url: "https://a.test/?q=1&r=2" },
  { title: "Empty", content: "  \n" },
];

it("writes cards as an outline that any reader takes", () => {
  expect(writeCanvasOpml(items, { title: "A & B" })).toBe(`<?xml version="1.0" encoding="UTF-8"?>
<opml version="2.0">
  <head><title>A &amp; B</title></head>
  <body>
    <outline text="Rain &amp; &quot;sun&quot;" _note="Line&#10;\`\`\`&#10;x ^2&#10;\`\`\`&#10;&#10;&lt;next&gt;"/>
    <outline text="https://a.test/?q=1&amp;r=2" _note="https://a.test/?q=1&amp;r=2" url="https://a.test/?q=1&amp;r=2"/>
    <outline text="Empty"/>
  </body>
</opml>
`);
  // Without items the body stays empty and the default title is used.
  expect(writeCanvasOpml([])).toContain("<title>Canvas cards</title></head>\n  <body>\n  </body>");
});

it("writes cards as one Markdown text", () => {
  expect(writeCanvasMarkdown(items)).toBe(
    '# Rain & "sun"\n\nLine\n```\nx ^2\n```\n\n<next>\n\n' +
      "# https://a.test/?q=1&r=2\n\n<https://a.test/?q=1&r=2>\n\n# Empty\n",
  );
});
