/** Reads what a server answers beside a model's stream. One that never stops sending must not fill the memory. */

/** The text of the answer, or its beginning when it is longer than `maxLength`. */
export async function readTextUpTo(response: Response, maxLength: number): Promise<string> {
  const reader = response.body?.getReader();
  if (!reader) return "";
  const decoder = new TextDecoder();
  let text = "";
  try {
    while (text.length < maxLength) {
      const { done, value } = await reader.read();
      if (done) return text + decoder.decode();
      text += decoder.decode(value, { stream: true });
    }
    return text.slice(0, maxLength);
  } finally {
    void reader.cancel().catch(() => {});
  }
}
