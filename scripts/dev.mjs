/** `npm run dev`: serves the application and rebuilds it as you type. Arguments go to the development server. */
import { installPackages, run, tool } from "./workshop.mjs";

installPackages();
process.exit(run(tool("vite"), process.argv.slice(2)));
