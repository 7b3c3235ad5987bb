import { expect, it } from "vitest";
import { noteText, openTestVault } from "../test-vault";

const cardOf = (name: string, folder = "Team/Sub") => {
  const target = { kind: "asset", path: `${folder}/${name}` };
  return { id: name, type: "item-card", props: { target } };
};

const files = {
  "Team/Sub/Diary.md": noteText("diary", "Diary", "## Monday\n\n![[doctor.pdf]]", "private: true\n"),
  "Team/Sub/doctor.pdf": "",
  "Team/Sub/Menu.md": noteText("menu", "Menu", "## Soup"),
  "Team/Plan.md": noteText(
    "plan",
    "Plan",
    "[[Sub/Diary#Monday]] [it](Sub/Diary.md#monday) [[doctor.pdf]] [[Sub/Menu#Soup]]",
  ),
  "Team/Board.md": noteText("board", "Board", "", "type: canvas\n"),
  "Team/Board.canvas.json": JSON.stringify({ nodes: [cardOf("doctor.pdf"), cardOf("menu.pdf")] }),
  "Team/Sub/menu.pdf": "",
  "Own.md": noteText("own", "Own", "[[Sub/Diary#Monday]] [[doctor.pdf]]"),
};

async function openShared() {
  const vault = await openTestVault(files, { listSharedFolders: async () => ["Team"] });
  const isPrivate = async (path: string) => (/doctor|xray/.test(path) ? ("secret" as const) : undefined);
  vault.data.setFileMarks({ sharedFolders: ["Team"], markOf: isPrivate, keepSecret: async () => {} });
  const bodyOf = async (path: string) => (await vault.text(path))!.split("---\n").at(-1)!.trim();
  return { ...vault, bodyOf };
}

it("tells others nothing of what private files are called by now, or say", async () => {
  const { data, bodyOf } = await openShared();
  await data.heedPrivateFile("Team/Sub/doctor.pdf", () => true);
  await data.update("diary", {}, "## Monday, doctor\n\n![[doctor.pdf]]");
  await data.update("menu", {}, "## Salad");
  await data.renameVaultFile("Team/Sub/doctor.pdf", "xray.pdf");
  await data.renameFolder("Team/Sub", "Divorce");
  expect(await bodyOf("Team/Plan.md")).toBe(
    "[[Sub/Diary#Monday]] [it](Sub/Diary.md#monday) [[doctor.pdf]] [[Divorce/Menu#Salad]]",
  );
  expect(await bodyOf("Own.md")).toBe("[[Divorce/Diary#Monday, doctor]] [[xray.pdf]]");
  expect(JSON.parse(await bodyOf("Team/Board.canvas.json"))).toEqual({
    nodes: [cardOf("doctor.pdf"), cardOf("menu.pdf", "Team/Divorce")],
  });
});

it("lets links of others follow a private note once somebody has said so", async () => {
  const { data, bodyOf } = await openShared();
  await data.rename("diary", "Journal", { tellsOthers: true });
  expect(await bodyOf("Team/Plan.md")).toContain("[[Sub/Journal#Monday]] [it](Sub/Journal.md#monday)");
});
