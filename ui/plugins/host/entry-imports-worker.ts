/*
 * Answers each task, a module's source text, with the scan's findings.
 */
import { answerTasks } from "../../import/worker-task";
import { scanNativeEntryImports } from "./entry-imports";

answerTasks((source: string) => scanNativeEntryImports(source));
