/*
 * Answers a task with null when `refuseLiveContent` returns; what that throws is left to
 * `answerTasks`.
 */
import { answerTasks } from "../../import/worker-task";
import { type LiveContentRequest, refuseLiveContent } from "./refuse-content";

answerTasks((content: LiveContentRequest): null => {
  refuseLiveContent(content);
  return null;
});
