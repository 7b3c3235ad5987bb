/*
 * Each row gives a text, the addresses with a scheme expected in it, and the bare domains expected
 * beside them. Both finders run on the same text.
 */
import { expect, it } from "vitest";
import { findWebAddresses, findWebAddressesAndDomains } from "./web-addresses";

it.each([
  ["See (https://a.org/x_(y)).", ["https://a.org/x_(y)"], []],
  ["a;http://localhost:3000/?q=1!", ["http://localhost:3000/?q=1"], []],
  ["Zoë: HTTPS://X.ORG, example.com/page.", ["HTTPS://X.ORG"], ["example.com/page"]],
  ["notes.md and main.py, but www.notes.md and notes.md/list", [], ["www.notes.md", "notes.md/list"]],
  [
    "Open (notes://open/x?q=a_(b)), or https://a.b/?to=app://y.",
    ["notes://open/x?q=a_(b)", "https://a.b/?to=app://y"],
    [],
  ],
  ["notes:///x?y=1 ftp://a javascript://b things:// C://", ["notes:///x?y=1"], []],
  ["詳細はhttps://a.org。𠮷https://b.org", ["https://a.org", "https://b.org"], []],
  ["me@example.com, version 1.2.3, done.Next", [], []],
  ["", [], []],
])("finds the addresses in %j", (text, addresses, domains) => {
  const found = findWebAddresses(text);
  // Slicing by the offsets checks the range itself, apart from the text it carries.
  expect(found.map((range) => text.slice(range.from, range.to))).toEqual(addresses);
  expect(found.map((range) => range.text)).toEqual(addresses);
  const onWeb = addresses.filter((address) => /^http/i.test(address));
  expect(findWebAddressesAndDomains(text).map((range) => text.slice(range.from, range.to))).toEqual([
    ...onWeb,
    ...domains,
  ]);
});
