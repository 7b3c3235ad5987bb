import { escapeMarkup } from "../../shared/escape-markup";

// XML has no place for these, and no way to write them either.
const REFUSED_IN_XML = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]|\p{Surrogate}/gu;

/** Text for an element or a double-quoted attribute. */
export function escapeXml(text: string): string {
  return escapeMarkup(text.replace(REFUSED_IN_XML, "")).replaceAll("\r", "&#13;");
}
