/**
 * Every drawing of the icon set. Loaded as a module of its own: asking for the whole package would put all of
 * them into the chunk with the few that each start draws.
 */
export { icons } from "lucide";
