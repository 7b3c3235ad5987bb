/** What an address may fill in of a new mail. Some programs also take files of the computer, such as `attach=`. */
const FIELDS: ReadonlySet<string> = new Set(["to", "cc", "bcc", "subject", "body"]);

/** A mail link with nothing but what somebody reads before they send it. Any other link stays as it is. */
export function harmlessMailLink(link: string): string {
  const found = /^mailto:([^?#]*)(?:\?([^#]*))?/i.exec(link);
  if (!found) return link;
  const [, recipients = "", rest = ""] = found;
  const fields = rest.split("&").flatMap((field) => {
    const at = field.indexOf("=");
    const name = decoded(field.slice(0, Math.max(at, 0))).toLowerCase();
    // Programs that split a link in their own way must find no further field in a value.
    return FIELDS.has(name) ? [`${name}=${field.slice(at + 1).replaceAll("?", "%3F")}`] : [];
  });
  return `mailto:${recipients.replaceAll("&", "%26")}${fields.length > 0 ? `?${fields.join("&")}` : ""}`;
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
