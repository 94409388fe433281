/** The bookshelf, where every visit begins. */

export async function renderHome(container: HTMLElement): Promise<void> {
  const page = document.createElement("main");
  page.className = "home";
  const brand = document.createElement("h1");
  brand.textContent = "墨灯";
  const empty = document.createElement("p");
  empty.textContent = "三步开始：";
  page.append(brand, empty);
  container.replaceChildren(page);
}
