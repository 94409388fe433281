/**
 * Lets imports with these two suffixes be typed as text.
 */
declare module "*?page-script" {
  const text: string;
  export default text;
}

declare module "*?page-style" {
  const text: string;
  export default text;
}
