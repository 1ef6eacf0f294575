/** Items in the order in which they first came: a later one takes the place of that with its id. */
export class ItemList<Item extends { readonly id: string }> {
  readonly items: Item[] = [];
  readonly #places = new Map<string, number>();

  find(id: string): Item | undefined {
    const place = this.#places.get(id);
    return place === undefined ? undefined : this.items[place];
  }

  /** Returns whether the item is new. */
  put(item: Item): boolean {
    const place = this.#places.get(item.id) ?? this.items.length;
    const isNew = place === this.items.length;
    if (isNew) this.#places.set(item.id, place);
    this.items[place] = item;
    return isNew;
  }
}
