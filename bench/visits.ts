/** The browser in which everything is measured. It goes from device to device: for each address it keeps other stores. */
import { chromium, type Page } from "playwright-core";

const ARGS = [
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-sync",
  "--no-first-run",
  "--enable-blink-features=ForceEagerMeasureMemory",
];

/** Opens an empty page on the device of that name, or on a new one, where nothing is stored or cached. */
export type Visit = <Result>(
  address: string,
  /** `origin` is the server's address for this device. */
  task: (page: Page, origin: string) => Promise<Result>,
  device?: string,
) => Promise<Result>;

/** What its devices store lies on the disk, in the folder `profile`, as an author's files do. */
export async function openVisitor(
  executablePath: string,
  profile: string,
): Promise<{ visit: Visit; close(): Promise<void> }> {
  const browser = await chromium.launchPersistentContext(profile, { executablePath, args: ARGS });
  const storage = await browser.newCDPSession(await browser.newPage());
  let devices = 0;
  const visit: Visit = async (address, task, device) => {
    const { origin } = new URL(address.replace("//", `//${device ?? `new-${++devices}`}.`));
    const page = await browser.newPage();
    try {
      return await task(page, origin);
    } finally {
      await page.close();
      if (!device) await storage.send("Storage.clearDataForOrigin", { origin, storageTypes: "all" });
    }
  };
  return { visit, close: () => browser.close() };
}
