// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { registerTranscriptSource } from "../../../shared/transcript-sources/registry";
import { showTranscriptImportDialog } from "./import-dialog";

it("saves the captions of a video under no other one", async () => {
  // Answers the title lookup within the test, whatever address is asked for.
  vi.stubGlobal("fetch", async () => Response.json({ title: "A talk" }));
  const fetchTranscript = async () => ({ segments: [{ start: 0, text: "Seeds sleep." }] });
  // Has to come before the dialog opens, because the dialog picks its source while it is being
  // built.
  registerTranscriptSource({ id: "test", label: "Test", fetchTranscript });
  const createNote = vi.fn(async () => "n1");
  const initialVideoUrl = "https://youtu.be/abcdefghijk";
  const result = showTranscriptImportDialog({ initialVideoUrl, createNote, pickFolder: async () => null });
  const press = (label: string) =>
    [...document.querySelectorAll("button")].find((button) => button.textContent === label)!.click();
  const enter = (url: string) => {
    const field = document.querySelector<HTMLInputElement>("input[type=url]")!;
    field.value = url;
    field.dispatchEvent(new Event("input"));
  };
  const says = (text: string) => expect.poll(() => document.body.textContent).toContain(text);
  const title = () => document.querySelector<HTMLInputElement>("input[type=text]")!.value;

  press("Fetch captions");
  await says("Captions fetched");
  // Another video id drops the captions just fetched, so the first attempt to save must be
  // refused.
  enter("https://youtu.be/kjihgfedcba");
  // Changing the address clears the title until the lookup answers. Saving before that would stop
  // at the missing title and not reach the message expected next.
  await expect.poll(title).toBe("A talk");
  press("Create note");
  await says("No transcript found");
  press("Fetch captions");
  await says("Captions fetched");
  press("Create note");
  expect(await result).toEqual({ noteId: "n1" });
  // The note carries the second address. The last argument is the folder, which is undefined
  // because none was picked.
  expect(createNote).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ video: expect.stringContaining("kjihgfedcba") }),
    expect.stringContaining("Seeds sleep."),
    undefined,
  );
});
