/*
 * Ends what the tests share through Application after the last has run.
 */
import { afterAll } from "vitest";
import { Application } from "./application";

afterAll(() => Application.endShared());
