/*
 * Runs inside the worker and answers its tasks with `doLongContentTask`.
 */
import { answerTasks } from "../../import/worker-task";
import { doLongContentTask } from "./long-content-tasks";

answerTasks(doLongContentTask);
