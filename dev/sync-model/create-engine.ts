import type { CreateEngine } from "./engine";
import { LastOneWins } from "./last-one-wins";

export const createModelEngine: CreateEngine = (ports) => new LastOneWins(ports);
