/*
 * Hovers over links and checks the previews that open, one of them from within another. Moving the
 * pointer off closes the whole chain, and a link to a CSV file shows its content as well.
 */
import { expect, it } from "vitest";
import { Application } from "./application";

it("shows notes and files that links lead to, each beside its link, until the pointer leaves them", async () => {
  const application = await Application.visit({
    "Start.md": "See [[Harbour]] and [the fees](lists/fees.csv).\n",
    "Harbour.md": "Home of the [[Boats]]\n",
    "Boats.md": "Three masts\n",
    "lists/fees.csv": "boat,fee\nskiff,12\n",
  });
  const { page } = application;
  const preview = (name: string) => page.getByRole("dialog", { name });
  await page.getByRole("treeitem", { name: "Start" }).click();

  await page.locator(".cm-wikilink", { hasText: "Harbour" }).hover();
  // The pointer moves into the first preview and onto a link there. The first must stay open, or
  // the second would lose the link it belongs to.
  await preview("Harbour").getByText("Boats").hover();
  await preview("Boats").getByText("Three masts").waitFor();
  expect(await preview("Harbour").isVisible()).toBe(true);
  // Any place outside both previews would do; `detached` asks that they leave the document, not
  // just that they are hidden.
  await page.getByRole("treeitem", { name: "Start" }).hover();
  await preview("Boats").waitFor({ state: "detached" });
  await preview("Harbour").waitFor({ state: "detached" });

  await page.locator(".cm-wikilink", { hasText: "the fees" }).hover();
  await preview("fees.csv").getByText("skiff").waitFor();
});
