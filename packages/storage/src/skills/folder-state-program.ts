/** What runs in the thread that looks at folders. */
import { parentPort } from "node:worker_threads";
import { stateOfPlaces, type PlaceOfState } from "./folder-states";

parentPort!.on("message", (places: readonly PlaceOfState[]) => parentPort!.postMessage(stateOfPlaces(places)));
