/** "Name = value" on each line; throws for a line of another kind. */
export function fieldData(text: string): Record<string, string> {
  const lines = text.split('\n').filter((line) => line.trim())
  return Object.fromEntries(
    lines.map((line) => {
      const at = line.indexOf('=')
      if (at < 1) throw new Error('Данные полей: одна строка «Имя = Мирон» на каждое поле')
      return [line.slice(0, at).trim(), line.slice(at + 1).trim()]
    }),
  )
}
