type Listener<News> = (news: News) => unknown;

/** Those who want to hear of something. None of them holds up the others by failing. */
export class Listeners<News = void> {
  readonly #listeners = new Set<Listener<News>>();

  /** The returned function takes the listener out again. */
  add(listener: Listener<News>): () => void {
    this.#listeners.add(listener);
    return () => {
      this.#listeners.delete(listener);
    };
  }

  tell(news: News): void {
    for (const listener of [...this.#listeners]) {
      (async () => listener(news))().catch(() => {}); // whoever tells can do nothing about it
    }
  }
}
