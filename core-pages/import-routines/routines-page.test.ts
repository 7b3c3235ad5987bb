// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from "vitest";
import { testRoutine } from "../../ui/import/routines/test-routine";
import type { PageContext } from "../../ui/records/workspace/page-context";
import { openTestVault } from "../../ui/vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../ui/vault/data-layer/workspace-scope";
import { RoutinesPage } from "./routines-page";

it("asks before it runs a routine that somebody has gone on changing since it was saved", async () => {
  // A real data layer over a test vault, so that saving and loading go through the same calls as
  // in the page's own use.
  const { data } = await openTestVault({});
  installActiveDataLayer(data);
  onTestFinished(() => installActiveDataLayer(null));
  const {
    id: _,
    version: _version,
    revision: _revision,
    ...input
  } = testRoutine({
    identity: { sourceField: "ID", property: "title", type: "string" },
    mappings: [],
  });
  // With this id as its first parameter the page opens the designer straight away, without the
  // list.
  const { id: routineId } = await data.createImportRoutine(input);
  const page = new RoutinesPage(document.body, { initialParams: { routineId } } as unknown as PageContext);
  onTestFinished(() => page.destroy());
  // While the button isn't there, the click on `undefined` throws, and `waitFor` tries again until
  // it is drawn.
  const press = (label: string) =>
    vi.waitFor(() =>
      [...document.querySelectorAll("button")].find(({ textContent }) => textContent === label)!.click(),
    );
  await press("Save routine");
  await vi.waitFor(() => expect(document.body.textContent).toContain("Import routine saved."));
  // The event alone stands for somebody's typing: the value remains as it was.
  document.querySelector('[data-field="name"]')!.dispatchEvent(new Event("input", { bubbles: true }));
  await press("Run it");
  await vi.waitFor(() => expect(document.querySelector('[role="dialog"]')?.textContent).toContain("Leave without"));
  await press("Keep editing");
  // The field belongs to the designer. Had the run been opened in spite of the answer, it would be
  // gone.
  expect(document.querySelector('[data-field="name"]')).not.toBeNull();
});
