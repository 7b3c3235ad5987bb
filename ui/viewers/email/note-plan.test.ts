/*
 * Checks what is made of a message after it was read: the name that identifies it, the body that
 * is shown, the Markdown of its markup, and the whole plan of a note with id, fields, text and
 * files. Raw values pass through `buildEmailMessage` first, so the tests start from the same
 * cleaned shape that parsed files have. Plans are only compared; the tests save nothing.
 */
import { expect, it } from "vitest";
import { emailIdentityName } from "./email-identity";
import { emailBodyToMarkdown } from "./email-markdown";
import { buildEmailMessage, type EmailMessage, type RawEmail } from "./message";
import { planEmailNote } from "./note-plan";
import { shownEmail } from "./shown-body";

const message = (raw: RawEmail): EmailMessage => buildEmailMessage("eml", raw);
/**
 * `files` pairs content ids with the paths that embeds shall name. As `text` is null, the result
 * can come from the markup alone.
 */
const markdown = (html: string, files: [string, string][] = []) =>
  emailBodyToMarkdown({ html, text: null }, new Map(files));

it("gives a message the same id everywhere", async () => {
  const withId = message({ messageId: '<a\u0301"@b>', subject: "x" });
  // Cleaning joins the "a" and its accent into one letter, so both ways to write it give one name.
  // The quote is escaped as in JSON, which keeps the parts of the name apart.
  expect(await emailIdentityName(withId)).toBe('quimbel-email:v1:["á\\"@b"]');
  // Written out in full because the paths of saved files contain the id: another way to derive it
  // would move them all.
  expect((await planEmailNote(message({ messageId: "<a@b>" }))).noteId).toBe("f9850a96-e79d-5090-9123-7f551a44af45");
  // Has no message id, so sender, date and subject identify it along with a last part. The date is
  // the cleaned one in UTC, so the same moment written with another offset changes nothing.
  const without = message({ subject: "Plan", from: { address: "a@b" }, date: "2024-03-05T08:00:00Z", text: "hello" });
  expect(await emailIdentityName(without)).toBe(
    'quimbel-email:v1:fallback:["a@b","2024-03-05T08:00:00.000Z","Plan","2cf24dba-5fb0-a30e-26e8-3b2ac5b9e29e"]',
  );
});

it("keeps the pictures that stand in the markup itself", async () => {
  const html = `<p>Before <img alt="x" src="data:image/png;base64,${"AQID".repeat(50)}"> after</p>`;
  const { noteId, body, attachments } = await planEmailNote(message({ messageId: "<a@b>", html }));
  // The markup gives the picture no file name, so it gets a general one, with the ending of its
  // type.
  const path = `attachments/email/${noteId}/picture.png`;
  expect(body).toBe(`Before ![[${path}]] after\n`);
  // Four signs of base64 hold three bytes: 50 times "AQID" makes 150.
  expect(attachments).toMatchObject([{ path, bytes: { length: 150 }, mimeType: "image/png" }]);
  // 300 pictures in one body, of which 250 become files.
  const flood = await planEmailNote(message({ messageId: "<c@d>", html: html.repeat(300) }));
  expect(flood.attachments).toHaveLength(250);
});

it("shows a message as it was written whose markup holds a large photograph", () => {
  const html = `<p>See <img src="data:image/png;base64,${"AQID".repeat(300_000)}">`;
  const shown = shownEmail(message({ html, text: "Please use another reader." }));
  // The picture has left the markup for an attachment, and a `cid:` address points to it. What
  // remains is short, so 1.2 million signs of base64 don't make the message count as too long.
  expect(shown.body).toEqual({ html: '<p>See <img src="cid:written-picture-1">', text: null, isReduced: false });
  expect(shown.message.attachments).toMatchObject([{ contentId: "written-picture-1", inline: true, size: 900_000 }]);
});

it("shows the words of a message that is too long to be shown as it was written", () => {
  // The style alone has 10,000 characters, so 100 rows exceed a million while holding few words.
  const row = (words: string) => `<tr>\n  <td style="${"color:red;".repeat(1000)}">${words}</td>\n</tr>\n`;
  const rows = (words: string) => `<!DOCTYPE html>\n<table>\n${row(words).repeat(100)}</table>`;
  const shown = (html: string) => shownEmail(message({ html, text: "Please use another reader." })).body;
  const { html, text, isReduced } = shown(rows("Tea &amp; <b>mi</b>lk"));
  // The words come from the markup although the message has a plain text, which may only say to
  // use another reader. `<b>` within a word must not split it.
  expect([html, isReduced, text?.slice(0, 22)]).toEqual([null, true, "Tea & milk\n\nTea & milk"]);
  // Without words in the markup, the plain text is all that is left to show.
  expect(shown(rows("")).text).toBe("Please use another reader.");
});

it("plans the note with its header, its text and its files", async () => {
  const file = (filename: string, contentId = "", size = 1) => ({
    filename,
    contentId,
    content: new Uint8Array(size),
  });
  // `cid:PIC%201` has to find `<pic 1>`, so ids are compared decoded and without regard to case.
  const plan = await planEmailNote(
    message({
      messageId: "<a@b>",
      subject: "Plan",
      from: { name: "Ann", address: "ann@example.com" },
      to: [{ address: "bob@example.com" }, { name: "Cem", address: "cem@example.com" }],
      date: "2024-03-05T08:00:00Z",
      html: '<p>See <img src="cid:PIC%201"> <a href="cid:offer">our offer</a></p>',
      attachments: [
        file("image.png", "<pic 1>"),
        file("Image.png"),
        file("Offer.pdf", "<offer>"),
        file("run.EXE"),
        file("large.zip", "", 26 * 1024 * 1024),
        { filename: "Forwarded", unavailable: "embedded-message" },
      ],
    }),
    (date) => date.toISOString().slice(0, 10),
  );
  const folder = `attachments/email/${plan.noteId}`;
  // "image.png" and "Image.png" would be one file where case doesn't count, so the second gets a
  // number.
  expect(plan.attachments.map(({ path }) => path)).toEqual([
    `${folder}/image.png`,
    `${folder}/Image (2).png`,
    `${folder}/Offer.pdf`,
  ]);
  // Keys come in the order in which they were set, so this fixes the order of the fields too.
  expect(Object.keys(plan.fields)).toEqual([
    "id",
    "title",
    "emailFrom",
    "emailTo",
    "emailDate",
    "emailMessageId",
    "emailSource",
  ]);
  // Two spaces at the end of a line are a line break in Markdown. The picture isn't listed again
  // because it stands in the text, while the offer, whose link became plain words, is. Files that
  // aren't saved are still named, with the reason.
  expect(plan.body).toBe(
    [
      "**From:** Ann <ann@example.com>  ",
      "**To:** bob@example.com, Cem <cem@example.com>  ",
      "**Date:** 2024-03-05",
      "",
      "---",
      "",
      `See ![[${folder}/image.png]] our offer`,
      "",
      "## Attachments",
      "",
      `- [[${folder}/Image (2).png]]`,
      `- [[${folder}/Offer.pdf]]`,
      "- run.EXE — not saved (blocked file type)",
      "- large.zip — not saved (too large to save)",
      "- Forwarded — not saved (attached email messages are not saved yet)",
      "",
    ].join("\n"),
  );
});

// Only tables that hold data become Markdown tables; others fall apart into paragraphs. The wide
// cells claim 30 × 1000 columns over 31 rows, a grid of 930,000 cells for 60 words. A link around
// blocks is repeated within each, since a Markdown link can't span them. `[[b]]` is escaped, or it
// would link to a note.
it.each([
  ["a small table", "<table><tr><th>a<th>b|c<tr><td colspan=2>d</table>", "| a | b\\|c |\n| --- | --- |\n| d |  |"],
  ["a table that arranges things", "<table><tr><td><p>a</p><td>b</table>", "a\n\nb"],
  [
    "a table within another",
    "<table><tr><td>x<td>y<tr><td><table><tr><td>a<td>b<tr><td>c<td>d</table><td>z</table>",
    "x\n\ny\n\n| a | b |\n| --- | --- |\n| c | d |\n\nz",
  ],
  ["a cell over two rows", "<table><tr><td rowspan=2>a<td>b<tr><td>c</table>", "a\n\nb\n\nc"],
  [
    "cells that claim to be wide",
    `<table><tr>${"<td colspan=1000>a".repeat(30)}${"<tr><td>b".repeat(30)}</table>`,
    [..."a".repeat(30), ..."b".repeat(30)].join("\n\n"),
  ],
  ["a tracker", 'a<img width="1" src="https://example.com/t.gif">b', "ab"],
  [
    "a picture of the web",
    '<img alt="a ]b" src="https://example.com/a b(1).png">',
    "![a b](https://example.com/a%20b%281%29.png)",
  ],
  [
    "a link that runs code",
    '<a href=" javascript:alert(1)">press</a> <a href="mailto:a@b">mail</a>',
    "press [mail](mailto:a@b)",
  ],
  [
    "a button and a card that are links",
    '<a href="https://a.org"><div>Pay</div></a> now <a href="https://b.org"><table><tr><td><h2>Tea</h2>fresh</table></a>',
    "[Pay](https://a.org)\n\nnow\n\n## [Tea](https://b.org)\n\n[fresh](https://b.org)",
  ],
  [
    "a picture of the message that is a link",
    '<a href="https://a.org/x"><img src="cid:logo"></a><p><a href="https://b.org"><img src="cid:logo" alt="Home"></a>',
    "![[logo.png]] [a.org](https://a.org/x)\n\n![[logo.png]] [Home](https://b.org)",
  ],
  [
    "digits above and below the line",
    "10<sup>-6 </sup>m<sup>2</sup> H<sub>2</sub>O, the 1<sup>st</sup>",
    "10⁻⁶ m² H₂O, the 1st",
  ],
  ["styles and scripts", "<style>p{}</style><script>x</script><p>z", "z"],
  [
    "a form, whose words are the mail's and whose controls are of no use in a note",
    `<form><p>Dear Ann</p><label>Name <input value="x"></label><select><option>1</select><textarea>y</textarea>
    <button>Send</button><a href="https://a.org"><button>Pay</button></a></form><p>z`,
    "Dear Ann\n\nName [Pay](https://a.org)\n\nz",
  ],
  ["a link around a form", '<a href="https://a.org"><form>Tea</form></a>', "[Tea](https://a.org)"],
  ["what is struck out, and a link to a note", "<s>a</s> [[b]]", "~~a~~ \\[\\[b\\]\\]"],
])("converts %s", (_, html, expected) => {
  // Only "logo" has a file, so `cid:logo` becomes an embed. If it was a link, the link follows it,
  // named by the `alt` text or else by the host.
  expect(markdown(html, [["logo", "logo.png"]])).toBe(expected);
});

// Such lines are meant for the list of mails and would open the note with words nobody saw. A
// hidden cell is emptied but not removed, or "a" would move into the column of "b".
it.each([
  [
    "isn't displayed",
    '<div style="color:red; Display : none !important"><b>Preview</b> &zwnj;&nbsp;</div><p>Tea</p>',
    "Tea",
  ],
  ["has no size", '<img alt="" src="x"><span style="font-size:0px;mso-hide:all">Preview<br></span><p>Tea</p>', "Tea"],
  [
    "keeps its cell",
    '<table><tr><td style="display:none">x<td>a<tr><td>b<td>c</table>',
    "|  | a |\n| --- | --- |\n| b | c |",
  ],
])("leaves out a preview line that %s", (_, html, expected) => {
  expect(markdown(html)).toBe(expected);
});

// The other side of the rule: hidden words go only if they are short, come first and leave other
// words behind. A size set further in overrules the 0 around it, and `mso-hide` alone counts for
// nothing, as other programs show the words.
it.each([
  ["a size of their own", '<div style="font-size:0"><p style="font-size:13px">Tea</p></div>milk', "Tea\n\nmilk"],
  [
    "Outlook alone hides them",
    '<a style="mso-hide:all" href="https://a.org">Tea</a> milk',
    "[Tea](https://a.org) milk",
  ],
  ["they are all there is", '<div style="display:none">Tea</div>', "Tea"],
  ["they stand further down", '<p>Tea</p><p style="display:none">milk</p>', "Tea\n\nmilk"],
  [
    "they are more than a line",
    `<p style="display:none">${"Tea ".repeat(400)}</p>milk`,
    `${"Tea ".repeat(400).trim()}\n\nmilk`,
  ],
])("keeps words that a style hides if %s", (_, html, expected) => {
  expect(markdown(html)).toBe(expected);
});

it("keeps all words of quotes and lists that are nested deeply, with as many signs as a note needs", () => {
  const words = Array.from({ length: 400 }, (_, level) => `word${level}`);
  for (const block of ["<blockquote>", "<ul><li>"]) {
    const text = markdown(words.map((word) => block + word).join(""));
    // Compares order as well, so no word may be lost, doubled or moved.
    expect(text.match(/word\d+/g)).toEqual(words);
    // With two signs for each level, 400 levels would need 2 × (1 + … + 400) = 160,400 characters
    // of signs alone, so their number must be limited.
    expect(text.length).toBeLessThan(50_000);
  }
});

it("takes the plain words of a message whose markup would keep it busy for minutes, and lists its pictures", async () => {
  // A tag whose name has over a million letters, then quotes that are never closed, nested almost
  // 20,000 deep.
  const html = `<img src="cid:a"><${"a".repeat(1_000_000)}${"<blockquote>w<b>&ouml;</b>rd".repeat(20_000)}`;
  const attachments = [{ filename: "a.png", contentId: "<a>", content: new Uint8Array(1) }];
  const { body } = await planEmailNote(
    message({ messageId: "<a@b>", html, text: "Please use another reader.", attachments }),
  );
  // `^` and `$` leave no room for quote signs: these are plain words, with the entity decoded and
  // the bold letter joined to its neighbours.
  expect(body.match(/^wörd$/gm)).toHaveLength(20_000);
  // Plain words have no place for the picture, so it must appear in the list or the note would not
  // mention it.
  expect(body).toMatch(/## Attachments\n\n- \[\[.*a\.png\]\]/);
});

// If each table converted its content just twice, 60 levels would mean 2^60 conversions. That the
// test ends at all is the proof.
it("takes no longer for tables that are nested deeply", () => {
  const html = `${"<table><tr><td>".repeat(60)}deep${"</table>".repeat(60)}`;
  expect(markdown(html)).toBe("deep");
});
