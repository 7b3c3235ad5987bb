const TASK_LINE = /^\s*[-*+] \[[ xX]\] (.*)$/;
const LIST_LINE = /^\s*[-*+] /;
const LIST_HEADING = /^#{1,6}\s+(?:shopping(?: list)?|to buy|groceries)\s*$/i;
const ANY_HEADING = /^#{1,6}\s/;

/** Adds what somebody has said or written to a list of things to get. What is on it already is not added again. */
export function appendChecklistItems(body: string, text: string): { readonly body: string; readonly changed: boolean } {
  const normal = body.replace(/\r\n?/g, "\n");
  const lines = normal === "" ? [] : normal.replace(/\n$/, "").split("\n");
  const keyOf = (item: string) => item.trim().toLocaleLowerCase();
  const present = new Set(lines.flatMap((line) => TASK_LINE.exec(line)?.slice(1, 2).map(keyOf) ?? []));
  const added = splitItems(text).filter((item) => !present.has(keyOf(item)) && present.add(keyOf(item)));
  if (added.length === 0) return { body: normal, changed: false };

  const heading = lines.findIndex((line) => LIST_HEADING.test(line));
  const next = heading < 0 ? -1 : lines.findIndex((line, index) => index > heading && ANY_HEADING.test(line));
  let at = next < 0 ? lines.length : next;
  while (at > 0 && lines[at - 1]!.trim() === "") at -= 1;
  const before = lines.slice(0, at);
  const after = lines.slice(at);
  const last = before.at(-1);
  const joins = last === undefined || LIST_LINE.test(last) || at - 1 === heading;
  const result = [
    ...before,
    ...(joins ? [] : [""]),
    ...added.map((item) => `- [ ] ${item}`),
    ...(after.length > 0 && after[0]!.trim() !== "" ? [""] : []),
    ...after,
  ];
  return { body: `${result.join("\n").replace(/(?<!\n)\n+$/, "")}\n`, changed: true };
}

/** "Milk, eggs and bread" are three things; a comma within a number divides nothing. */
function splitItems(text: string): string[] {
  return text
    .split(/\n|[;,](?!\d)|(?<!\s)\s+and\s+/i)
    .map((item) =>
      item
        .replace(/^\s*(?:[-*+]|\d+[.)])\s+(?:\[[ xX]\]\s+)?/, "")
        .replace(/\s+/g, " ")
        .replace(/(?<![.\s])[.\s]+$/, "")
        .trim(),
    )
    .filter(Boolean);
}
