import { showToast } from "../../kit/toast";
import { createVoiceCaptureAdapter, getAndroidSharePlugin } from "./android-share";

const adapter = createVoiceCaptureAdapter(getAndroidSharePlugin());

/** What the shell and its pages offer where one can speak a note. What was said comes in like anything shared. */
export const voiceCapture = {
  isVoiceCaptureAvailable: async () => (await adapter?.isAvailable()) ?? false,
  startVoiceCapture: () => void adapter?.start().catch(() => showToast({ message: "Could not open voice capture." })),
};
