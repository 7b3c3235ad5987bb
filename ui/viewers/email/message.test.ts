/*
 * Checks how email files become one cleaned kind of message. Whole files go through
 * `parseEmailFile`, which chooses a reader by the ending of the name, while loose values go
 * straight to `buildEmailMessage`, `toAttachment` and `safeAttachmentName`. The mails are built in
 * memory, and no test depends on another.
 */
import { expect, it } from "vitest";
import { buildEmailMessage, formatEmailAddress, parseEmailFile, safeAttachmentName, toAttachment } from "./message";

/**
 * Always UTF-8, whatever charset the mail claims. A test that needs other bytes has to make them
 * itself.
 */
const eml = (...lines: string[]) => new TextEncoder().encode(lines.join("\r\n"));

it("reads a message with a picture and a file", async () => {
  const message = await parseEmailFile(
    "Mail.EML",
    eml(
      "From: =?utf-8?q?J=C3=B6rg?= <joerg@example.com>",
      "To: Team: ann@example.com, Bob <bob@example.com>;",
      "Subject: Plan",
      " for\tMay",
      "Date: Tue, 05 Mar 2024 10:00:00 +0200",
      "Message-ID: <a@b>",
      'Content-Type: multipart/related; boundary="x"',
      "",
      "--x",
      "Content-Type: text/html; charset=iso-8859-1",
      "Content-Transfer-Encoding: quoted-printable",
      "",
      '<p>caf=E9 <img src=3D"cid:pic"></p>',
      "--x",
      "Content-Type: image/png",
      "Content-ID: <pic>",
      "Content-Transfer-Encoding: base64",
      "",
      "AAEC",
      "--x--",
    ),
  );
  // 10:00 at +0200 is 08:00 in UTC. The picture has no name, so it gets one from its place, 0 + 1,
  // and its type.
  expect(message).toMatchObject({
    format: "eml",
    subject: "Plan for May",
    from: { name: "Jörg", address: "joerg@example.com" },
    to: [
      { name: "", address: "ann@example.com" },
      { name: "Bob", address: "bob@example.com" },
    ],
    date: "2024-03-05T08:00:00.000Z",
    messageId: "a@b",
    attachments: [{ filename: "attachment-1.png", contentId: "pic", inline: true, size: 3 }],
  });
  // E9 is "é" in iso-8859-1 but no whole letter in UTF-8, so this fails if the charset of the part
  // is ignored.
  expect(message.html).toContain("café");
  expect(message.attachments[0]?.content).toEqual(Uint8Array.of(0, 1, 2));
});

it("reads a subject whose letters an old mail program wrote as they are", async () => {
  const lines = ["Subject: \xf0\xcc\xc1\xce", 'Content-Type: multipart/mixed; boundary="x"', "", "--x"];
  const mail = [...lines, "Content-Type: text/plain; charset=koi8-r", "", "\xf0\xcc\xc1\xce", "--x--"].join("\r\n");
  // "latin1" writes each sign as the one byte of its number. Only the part below names koi8-r, so
  // the subject has to borrow that charset.
  const { subject, text } = await parseEmailFile("a.eml", Buffer.from(mail, "latin1"));
  expect([subject, text?.trim()]).toEqual(["План", "План"]);
});

it("reads a mail that calls itself ASCII but isn't, and a subject that was cut within a letter", async () => {
  const subject = Buffer.from("Küche für Jörg, 日本");
  // Byte 2 falls within the "ü" (bytes 1 and 2) and byte 20 within "日" (19 to 21). Decoded one by
  // one, the words would lose both letters; their bytes must be joined first.
  const words = [subject.subarray(0, 2), subject.subarray(2, 20), subject.subarray(20)].map(
    (part) => `=?UTF-8?B?${part.toString("base64")}?=`,
  );
  const mail = eml(
    `Subject: ${words.join("\r\n ")}`,
    "Content-Type: text/plain; charset=us-ascii",
    "Content-Transfer-Encoding: 8bit",
    "",
    "Grüße — “Zitat” 日本",
  );
  const message = await parseEmailFile("a.eml", mail);
  expect([message.subject, message.text?.trim()]).toEqual(["Küche für Jörg, 日本", "Grüße — “Zitat” 日本"]);
});

// The first three are refused before any reader is loaded: by name, then by length 0, then by one
// byte above 50 MiB. The last two get as far as the reader.
it.each<[string, string, Uint8Array, string]>([
  ["another name", "mail.eml.txt", eml("a"), "This is not an email file."],
  ["nothing", "a.eml", eml(""), "The email file is empty."],
  ["too much", "a.eml", new Uint8Array(50 * 1024 * 1024 + 1), "The email file is too large to open."],
  ["a picture", "a.eml", Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 0), "This file does not contain an email message."],
  ["no compound file", "a.msg", eml("Subject: a"), "This Outlook message file could not be read."],
])("refuses %s", async (_, name, bytes, message) => {
  await expect(parseEmailFile(name, bytes)).rejects.toThrow(message);
});

it("cleans whatever a reader gives", () => {
  const message = buildEmailMessage("eml", {
    subject: "a".repeat(600),
    from: { name: "ann@example.com", address: "ann@example.com" },
    to: Array.from({ length: 300 }, (_, index) => ({ address: `${index}@example.com` })),
    date: "soon",
    messageId: "<>",
    html: "  ",
    attachments: [{ mimeType: "Text/Plain" }],
  });
  // "soon" is no date, and "<>" and the blank markup hold nothing, so all become null rather than
  // empty texts. The name goes because it repeats the address.
  expect(message).toMatchObject({ date: null, messageId: null, html: null, from: { name: "" } });
  expect([message.subject.length, message.to.length]).toEqual([512, 250]);
  expect(message.attachments[0]).toMatchObject({ mimeType: "text/plain", size: 0, unavailable: "unsupported" });
  expect(formatEmailAddress({ name: "Ann", address: "a@b" })).toBe("Ann <a@b>");
});

// A type that is known decides first, then how the content begins. "README" stays because texts
// may lack an ending, "Makefile" because neither type nor content tells one.
it.each([
  [{ mimeType: "Text/Plain" }, "attachment-1.txt"],
  [{ mimeType: "text/calendar" }, "attachment-1.ics"],
  [{ content: new TextEncoder().encode("%PDF-1.7") }, "attachment-1.pdf"],
  [{ content: new TextEncoder().encode("?") }, "attachment-1"],
  [{ filename: "logo", mimeType: "image/jpeg" }, "logo.jpg"],
  [{ filename: "README", mimeType: "text/plain" }, "README"],
  [{ filename: "Makefile" }, "Makefile"],
])("gives the attachment %j a name that is known by its ending: %s", (attachment, name) => {
  expect(toAttachment(attachment, 0).filename).toBe(name);
});

// Names are cut to 180 characters. ".pdf" is kept, which leaves 176 for the rest; an ending of 251
// characters counts as part of the name and is cut with it.
it.each([
  ["..\\reports/..Q1: final.pdf", "Q1_ final.pdf"],
  ["...", "fallback"],
  [`${"a".repeat(250)}.pdf`, `${"a".repeat(176)}.pdf`],
  [`a.${"b".repeat(250)}`, `a.${"b".repeat(178)}`],
])("names a file after %s", (name, safe) => {
  expect(safeAttachmentName(name, "fallback")).toBe(safe);
});
