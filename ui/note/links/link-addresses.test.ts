/*
 * Checks which link destinations count as outside addresses, and which of those a note by somebody
 * else may offer.
 */
import { expect, it } from "vitest";
import { filterUntrustedAddress, normalizeLinkAddress } from "./link-addresses";

// A number after the colon reads as a port, so "localhost:8080" has no scheme, and as it is no
// domain either, the answer is null. "tel:112" looks alike but is exempt from that rule.
it.each([
  ["https://example.com/a b", "https://example.com/a b"],
  ["example.com/page", "https://example.com/page"],
  ["www.example.com:8080/x", "https://www.example.com:8080/x"],
  ["//cdn.example.com/x", "https://cdn.example.com/x"],
  ["mailto:me@example.com", "mailto:me@example.com"],
  ["tel:0301234567", "tel:0301234567"],
  ["tel:112", "tel:112"],
  ["localhost:8080", null],
  ["zotero://select/items/1", "zotero://select/items/1"],
  ["javascript:alert(1)", null],
  [" JavaScript:alert(1)", null],
  ["java\nscript:alert(1)", null],
  ["data:text/html,<script>", null],
  ["file:///etc/passwd", null],
  ["notes/plan.md", null],
  ["plan.md", null],
  ["#heading", null],
  ["", null],
])("reads %j as the address %j", (destination, address) => {
  expect(normalizeLinkAddress(destination)).toBe(address);
});

// Being a valid address isn't enough here: mailto and zotero pass the check above, yet become
// null.
it("lets somebody else's note link to the web only", () => {
  const links = ["https://example.com", "mailto:a@b.org", "zotero://select", null];
  expect(links.map(filterUntrustedAddress)).toEqual(["https://example.com", null, null, null]);
});
