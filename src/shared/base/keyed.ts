/** An object that holds something for each id, without one of them. */
export function without<Items extends object>(items: Items, id: string | number): Items {
  const { [id]: _, ...others } = items as Record<string | number, unknown>
  return others as Items
}
