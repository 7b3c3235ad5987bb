// @vitest-environment happy-dom
import { afterEach, expect, it } from "vitest";
import { openMarkedEditor, readMarked } from "../test-editor";
import { copiedMarks } from "./copied-marks";

afterEach(() => document.body.replaceChildren());

// A mark goes with the blanks before it, and a line that held nothing else goes whole. In fenced
// code it is text and stays.
it.each([
  ["one <!--^=abcdefgh-->\n\n# two <!--mm:ab12 bg=#ff0000--> <!--^=ijklmnop-->\nx ^2", "one\n\n# two\nx ^2"],
  ["| a |\n<!--^=abcdefgh-->\nend", "| a |\nend"],
  ["```\n<!--^=abcdefgh-->\n```", "```\n<!--^=abcdefgh-->\n```"],
])("copies %j as others read it, and pastes it here with its marks", (marked, plain) => {
  const copied = new DataTransfer();
  copied.setData("text/plain", marked);
  // The editor has written the text before the event comes here.
  openMarkedEditor("|", copiedMarks).dom.dispatchEvent(new ClipboardEvent("cut", { clipboardData: copied }));
  expect(copied.getData("text/plain")).toBe(plain);
  // Only plain text is offered here, without the marked copy, so the marks must come from what the
  // module remembers, which outlasts the first editor.
  const paste = (text: string) => {
    const view = openMarkedEditor("|", copiedMarks);
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", text);
    view.contentDOM.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
    return readMarked(view);
  };
  // The line breaks are turned back to "\n" before the text is compared with the last copy.
  expect(paste(plain.replaceAll("\n", "\r\n"))).toBe(`${marked}|`);
  expect(paste("other words")).toBe("other words|");
});
