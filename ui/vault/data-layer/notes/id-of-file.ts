import { digestOfText, sha256Hex } from "../../../../shared/json/digest";

/**
 * The id for a file of another program, from its name and text. Two devices that open it before either has heard of the
 * other give it the same one, so that it stays one note.
 */
export async function idOfFile(path: string, text: string): Promise<string | null> {
  // Empty files come and go under one name, and are not one note.
  if (text.trim() === "") return null;
  const { sha256 } = await digestOfText(text);
  const digits = sha256Hex(`${path}\n${sha256}`);
  return [digits.slice(0, 8), ...digits.slice(8, 20).match(/.{4}/g)!, digits.slice(20, 32)].join("-");
}
