/**
 * Lets a panel's page know what lies on its edges: the system bars, whose insets the phone reports to the application's page
 * alone, and what a running task lays there. This copies them into the frame, and again whenever they change, as when the
 * keyboard opens.
 */
const INSETS = ["top", "right", "bottom", "left"].map((side) => `--safe-area-inset-${side}`);
const NAMES = [...INSETS, "--card-room", "--pill-room"];

function mirrorSafeArea(): void {
  if (window.parent === window) return;
  const hostRoot = window.parent.document.documentElement;
  const copy = () => {
    for (const name of NAMES) {
      const value = hostRoot.style.getPropertyValue(name);
      // A variable that the host took away again keeps its last value here.
      if (value) document.documentElement.style.setProperty(name, value);
    }
  };
  copy();

  // An observer of the host's element belongs to the host: left connected, it would keep this page alive for good.
  const HostObserver = (window.parent as Window & typeof globalThis).MutationObserver;
  const observer = new HostObserver(() => {
    if (window.frameElement?.isConnected) copy();
    else observer.disconnect();
  });
  observer.observe(hostRoot, { attributes: true, attributeFilter: ["style"] });
  window.addEventListener("pagehide", () => observer.disconnect());
}

try {
  mirrorSafeArea();
} catch {
  // A host out of reach: the stylesheets fall back to the platform's own insets.
}
