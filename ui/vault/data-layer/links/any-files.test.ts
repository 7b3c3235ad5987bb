import { expect, it, onTestFinished } from "vitest";
import { noteText, openTestVault, type TestVault } from "../test-vault";

async function open(...args: Parameters<typeof openTestVault>): Promise<TestVault> {
  const vault = await openTestVault(...args);
  onTestFinished(() => vault.data.shutdown());
  return vault;
}

it("lets links in files without an id and in properties follow a renamed note", async () => {
  const { data, text } = await open({
    "Target.md": noteText("t", "Target"),
    "One.md": "See [[Target]]\r\n[t](Target.md)\r\n",
    "Two.md": '---\nup: "[[Target|x]]"\nlist:\n  - "[[Target#Goals]]"\n  - 7\n# mine\n---\nText',
    "Three.md": noteText("three", "Three", "", 'up: "[[Target]]"\n'),
  });
  expect(data.index.links.countBacklinks("t")).toBe(5);
  await data.rename("t", "Aim");
  expect(await text("One.md")).toBe("See [[Aim]]\r\n[t](Aim.md)\r\n");
  expect(await text("Two.md")).toBe('---\nup: "[[Aim|x]]"\nlist:\n  - "[[Aim#Goals]]"\n  - 7\n# mine\n---\nText');
  expect(await text("Three.md")).toContain('up: "[[Aim]]"');
});

it("finds a file by its name, also once it has an id, and lets links by that name follow", async () => {
  const { data, text } = await open({
    "docs/2024-plan.md": "---\ntitle: Plan of 2024\n---\nText",
    "A.md": "[[2024-plan]] [[2024-plan.md|x]] [[docs/2024-plan]] [[Plan of 2024]] [[docs/2024-plan.md#Goals]]",
  });
  const leads = () => data.index.links.getOutgoingLinks("/A.md").map(({ targetId }) => targetId);
  expect(leads()).toEqual(Array(5).fill("/docs/2024-plan.md"));
  const id = await data.adoptAndOpen(data.resolveBare("2024-plan")!);
  expect(leads()).toEqual(Array(5).fill(id));
  expect(data.resolveTitle("2024-plan")).toBe(id);
  await data.rename(id, "Plan of 2025");
  expect(await text("A.md")).toBe(
    "[[Plan of 2025]] [[Plan of 2025.md|x]] [[docs/Plan of 2025]] [[Plan of 2025]] [[docs/Plan of 2025.md#Goals]]",
  );
});
