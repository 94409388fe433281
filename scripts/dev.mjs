/**
 * `npm run dev`: serves the application and rebuilds it as you type. With `--phone` it serves the phone build, on a
 * simulated phone. Other arguments go to the development server.
 */
import { installPackages, run, tool } from "./workshop.mjs";

installPackages();
const args = process.argv.slice(2).filter((arg) => arg !== "--phone");
if (args.length < process.argv.length - 2) args.push("--config", "testing/phone.vite.config.ts");
process.exit(run(tool("vite"), args));
