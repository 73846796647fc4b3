// The forms of the tools' arguments, as models read them.

export type Schema = Record<string, unknown>

export const text = (description: string): Schema => ({ type: 'string', description })
export const flag = (description: string): Schema => ({ type: 'boolean', description })
export const count = (description: string): Schema => ({ type: 'number', description })
export const choice = (values: readonly string[], description: string): Schema => ({
  type: 'string',
  enum: values,
  description,
})
export const list = (items: Schema, description: string): Schema => ({ type: 'array', items, description })

export const object = (properties: Schema, required: readonly string[] = []): Schema => ({
  type: 'object',
  properties,
  ...(required.length > 0 && { required }),
})

export const ref = text(
  'Ссылка из снимка (e12), показанный человеком элемент (p1) или надпись на нём: «Удалить», «Заказ 7 > Удалить»',
)
export const tabId = text('Другая твоя вкладка')
