import { generateSharingKeyBundle, unlockSharingKeyBundle } from "../../../ui/sync/share/sharing-key-bundle";
import { timed } from "./timed";

/** Opens a sharing key with its password, as each device does once. */
async function unlockKey() {
  const bundle = await generateSharingKeyBundle("correct horse battery staple");
  return timed(async () => (await unlockSharingKeyBundle(bundle, "correct horse battery staple")).close());
}

Object.assign(globalThis, { unlockKey });
