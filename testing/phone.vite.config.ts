/** `npm run dev -- --phone`: the application as the phone build runs it, on a phone that lives as long as the server. */
import { defineConfig, mergeConfig } from "vite";
import base from "../vite.config.ts";
import { simulatedPhone } from "./phone-server.ts";

// A port of its own: the page of the browser build keeps its books under the usual one.
export default mergeConfig(base, defineConfig({ server: { port: 5180 }, plugins: [simulatedPhone()] }));
