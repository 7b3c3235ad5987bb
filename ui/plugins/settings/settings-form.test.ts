// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { SecretSetting, SettingsDeclaration, TextSetting } from "../../records/plugin-api/settings";
import type { JsonValue } from "../../records/plugin-api/shapes";
import type { StorageSession } from "../contracts/sessions";
import { UNAVAILABLE } from "../services/secrets/secret-service";
import { createSettingsForm } from "./settings-form";

/**
 * Mounts a form with a single field over in-memory stores and hands back the levers that the tests
 * pull. What is passed as field is spread last, so { required: true } keeps the text field "name"
 * while a secret replaces its key, type, title and storage. The form has begun to load by the time
 * this returns; await ready before looking at values.
 */
function open(field: Partial<TextSetting> | SecretSetting = {}) {
  const stored = new Map<string, JsonValue>();
  let tell: (keys: readonly string[]) => void = () => undefined;
  const values: StorageSession["settings"] = {
    // A stored value wins, then the declared default, then null. Since ?? passes over null and
    // undefined alone, a stored "" stays "" and doesn't bring the default back.
    get: async (key) => stored.get(key) ?? ("default" in field ? (field.default ?? null) : null),
    async set(key, value) {
      // The one value that is refused. The rejection happens before the map is written, so a
      // refused value leaves the earlier one in place.
      if (value === "bad") throw new Error("Name must be better.");
      stored.set(key, value);
    },
    delete: async (key) => void stored.delete(key),
    subscribe(listener) {
      tell = listener;
      return { dispose() {} };
    },
  };
  const fields = [{ key: "name", type: "text", title: "Name", storage: "synced", ...field }] as const;
  const declaration: SettingsDeclaration = { sections: [{ id: "main", title: "Main", fields }] };
  const secrets = new Map<string, string>();
  // A mock, so that a test can let a single inspection fail. Presence is read from the map at each
  // call, which is how a secret put or removed a moment ago shows.
  const inspect = vi.fn(async (_: string, key: string) => {
    return { present: secrets.has(key), corrupt: false, storage: "device-local" } as const;
  });
  let tellSecrets = () => {};
  const confirm = vi.fn(async () => true);
  const end = new AbortController();
  const { element, ready } = createSettingsForm({
    ...{ data: null, pluginId: "shelf", declaration, openValues: () => values, confirm, signal: end.signal },
    secrets: {
      inspect,
      getStorageState: () => ({ ...UNAVAILABLE, mode: "device-local" }),
      put: async (_, key, value) => void secrets.set(key, new TextDecoder().decode(value)),
      remove: async (_, key) => void secrets.delete(key),
      subscribe(listener) {
        tellSecrets = listener;
        return () => undefined;
      },
    },
  });
  document.body.replaceChildren(element);
  return {
    stored,
    secrets,
    inspect,
    // Looks the listener up when it is called. Returning the variable itself would hand out
    // whatever it held at that moment.
    tellSecrets: () => tellSecrets(),
    confirm,
    end,
    ready,
    input: () => element.querySelector("input")!,
    text: () => element.textContent,
    type(text: string) {
      const input = element.querySelector("input")!;
      input.value = text;
      // For a text this marks the row as being typed in and stores nothing; storing waits for the
      // change event that commit sends.
      input.dispatchEvent(new Event("input", { bubbles: true }));
    },
    commit: () => element.querySelector("input")!.dispatchEvent(new Event("change", { bubbles: true })),
    async changeElsewhere(value: string) {
      // The store is written before the listener is told, because the row answers by reading the
      // value again.
      stored.set("name", value);
      tell(["name"]);
      // A macrotask runs after the promise steps already queued, so the row has had its turn to
      // load even where the test expects nothing to change.
      await new Promise((resolve) => setTimeout(resolve));
    },
  };
}

test("keeps what somebody is typing when the setting changes elsewhere, and stores it when the form goes", async () => {
  const form = open();
  await form.ready;
  await form.changeElsewhere("from another device");
  expect(form.input().value).toBe("from another device");
  form.type("half a");
  await form.changeElsewhere("once more");
  expect(form.input().value).toBe("half a");
  // Left with its old words, a field has no change to tell of.
  form.input().dispatchEvent(new Event("focusout", { bubbles: true }));
  // Leaving the field ends the typing without a change event, so the row loads "once more", which
  // it had passed over while "half a" stood there.
  await vi.waitFor(() => expect(form.input().value).toBe("once more"));
  form.type("half a");
  // The abort makes the row send a change event to its own field, and that saves "half a" as an
  // ordinary commit would.
  form.end.abort();
  await vi.waitFor(() => expect(form.stored.get("name")).toBe("half a"));
});

test("says what is wrong with a value, and leaves it in its field to be mended", async () => {
  const form = open({ required: true });
  await form.ready;
  form.type("bad");
  // The field was left by a press, which a new line would take from whatever is pressed.
  const press = vi.spyOn(document.documentElement, "matches").mockReturnValue(true);
  form.commit();
  // Once the press has been asked about, the save is waiting for the release. The line below then
  // proves that the message is held back, not merely late.
  await vi.waitFor(() => expect(press).toHaveBeenCalled());
  expect(form.text()).not.toContain("better");
  press.mockRestore();
  await vi.waitFor(() => expect(form.text()).toContain("Name must be better."));
  expect(form.input().value).toBe("bad");
  form.type("");
  form.commit();
  // An empty text in a required field is turned down before the store is asked, so this message
  // comes from the form and not from set.
  await vi.waitFor(() => expect(form.text()).toContain("Name can’t be empty."));
  form.type("good");
  form.commit();
  // The whole text is the heading, the section's title and the field's title run together.
  // Equality proves that the problem line is empty again.
  await vi.waitFor(() => expect(form.text()).toBe("Plugin settingsMainName"));
  expect(form.stored.get("name")).toBe("good");
});

test("takes an emptied field for no text, not for the text it came with", async () => {
  const form = open({ default: "Hello" });
  await form.ready;
  expect(form.input().value).toBe("Hello");
  form.type("");
  form.commit();
  // The empty text is stored as a value of its own. If it were deleted instead, get would answer
  // "Hello" and the field would fill again.
  await vi.waitFor(() => expect(form.stored.get("name")).toBe(""));
  expect(form.input().value).toBe("");
});

test("takes a secret without ever showing it, and replaces or removes it only when somebody is sure", async () => {
  const form = open({ key: "token", type: "secret", title: "Token", storage: "encrypted-secret" });
  await form.ready;
  const press = (label: string) =>
    [...document.querySelectorAll("button")].find((b) => b.textContent === label)!.click();
  form.type("sesame");
  press("Add");
  await vi.waitFor(() => expect(form.text()).toContain("Secret is set."));
  expect([form.secrets.get("token"), form.input().value, form.input().type]).toEqual(["sesame", "", "password"]);

  // Declines once; later questions get the mock's usual true, so Remove goes through below.
  form.confirm.mockResolvedValueOnce(false);
  form.type("other");
  press("Replace");
  // Declining also empties the field, while the stored secret stays "sesame".
  await vi.waitFor(() => expect(form.input().value).toBe(""));
  expect(form.secrets.get("token")).toBe("sesame");
  press("Remove");
  await vi.waitFor(() => expect(form.text()).toContain("Secret is not set."));

  // Fails one inspection only. The second tellSecrets reads again with success, which has to take
  // the message away.
  form.inspect.mockRejectedValueOnce(new Error("Locked"));
  form.tellSecrets();
  await vi.waitFor(() => expect(form.text()).toContain("could not be loaded"));
  form.tellSecrets();
  await vi.waitFor(() => expect(form.text()).not.toContain("could not be loaded"));
  form.type("half a");
  form.end.abort();
  // Unlike a text, a half-typed secret is not stored when the form ends. Zero also relies on
  // Remove having taken "sesame" out before.
  expect(form.secrets.size).toBe(0);
});
