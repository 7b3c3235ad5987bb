import { connectToHost } from "./engine-parent";
import { LlamaBackend } from "./local-llm-backend";
import { serveLocalLlm } from "./serve-local-llm";

/** For machines that compute on the processor while they do much else, as in development. */
const threads = Number(process.env["QUIMBEL_TRIAL_THREADS"]);

serveLocalLlm(connectToHost(), new LlamaBackend(threads > 0 ? { threads } : {}));
