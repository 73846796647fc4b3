import { askUser } from '#pages/kit/ui'

/** Asks first, unless the chat is empty. */
export const mayDeleteChat = async (title: string, messages: readonly unknown[]): Promise<boolean> =>
  messages.length === 0 ||
  askUser({ text: `Удалить чат «${title}»? Журнал беседы исчезнет.`, confirm: 'Удалить', danger: true })
