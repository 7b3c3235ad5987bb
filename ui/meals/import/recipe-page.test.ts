// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { FetchedPage } from "../../../shared/bridge/native-fetch";
import type { RecipeImportPayload } from "../../vault/meals/contracts/recipe-draft";
import { previewRecipeImport } from "../../vault/meals/operations/recipe-import/import-recipe";
import { importRecipeFromUrl, normalizeRecipePageUrl } from "./recipe-page";

/**
 * Runs the real preview without settings, so the tests below follow a page all the way from its
 * HTML to the draft.
 */
const data = {
  previewRecipeImport: (payload: RecipeImportPayload) => previewRecipeImport({ settings: undefined }, payload),
};
const page =
  (html: string, url = "https://www.a.example/soup") =>
  async (): Promise<FetchedPage> => ({ html, url });
const JSON_LD = '<script type="application/ld+json">';

it.each([
  [" a.example/soup ", "https://a.example/soup"],
  ["http://a.example/soup", "https://a.example/soup"],
])("asks for %s over an encrypted connection", (typed, address) => {
  expect(normalizeRecipePageUrl(typed)).toBe(address);
});

// The second has a scheme but no host and can't be parsed. The last two do parse, "localhost/soup"
// after a scheme is put before it, and fail on their scheme or on a host name without a dot.
it.each([
  ["", "Paste the address of a recipe page."],
  ["https://", "That is not a web address."],
  ["ftp://a.example", "That is not a web page address."],
  ["localhost/soup", "That is not a web page address."],
])("refuses %j", (typed, message) => {
  expect(() => normalizeRecipePageUrl(typed)).toThrow(message);
});

it("reads the recipe of a page, whatever else the page has", async () => {
  const review = Array(3000).fill({
    "@type": "Review",
    reviewBody: "My children love it. I take two onions, and more salt.",
  });
  const recipe = { "@type": "Recipe", name: "Soup", image: ["/soup.jpg"], recipeIngredient: ["1 onion"], review };
  // The break and the tab go in after stringify, so they stand raw inside a JSON string, which
  // JSON.parse refuses. The reader has to turn them into one space.
  const json = JSON.stringify({ "@graph": [recipe] }).replace("1 onion", "1\n\tonion");
  const html = `${JSON_LD}{ broken</script>${JSON_LD}${json}</script>`;
  const { draft, source } = await importRecipeFromUrl("a.example/soup", { data, fetchPage: page(html) });
  expect(draft).toMatchObject({ title: "Soup", image: "https://www.a.example/soup.jpg" });
  expect(draft.components[0]!.lines).toMatchObject([{ text: "1 onion" }]);
  expect(source).toEqual({ url: "https://www.a.example/soup", site: "a.example" });
});

it("offers the text of a page without a recipe, and tells why a page doesn't come", async () => {
  const html = "<body><nav>Home</nav><script>evil()</script><main><p>Fry  the onion.</p></main></body>";
  await expect(importRecipeFromUrl("a.example", { data, fetchPage: page(html) })).rejects.toMatchObject({
    code: "no-recipe",
    pageText: "Fry the onion.",
  });
  // The status code reaches the final message by way of this error's text alone.
  const fetchPage = async () => Promise.reject(new Error("a.example answered with HTTP 403."));
  const refusal = "The site refused the request (HTTP 403).";
  await expect(importRecipeFromUrl("a.example", { data, fetchPage })).rejects.toThrow(refusal);
});
