/** Figures as authors read them: 12345 is "12,345", whatever language the device speaks. */

const figures = new Intl.NumberFormat("zh-CN");

export function formatThousands(count: number): string {
  return figures.format(count);
}
