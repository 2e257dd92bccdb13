export { createPiAdapter, type PiAdapter, type PiAdapterPorts } from "./adapter";
