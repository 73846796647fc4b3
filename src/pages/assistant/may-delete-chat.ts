import { askUser } from '#pages/kit/ui'

/** Asks first, unless the chat is empty. `losses`: what else goes with it, as a sentence. */
export const mayDeleteChat = async (title: string, messages: readonly unknown[], losses = ''): Promise<boolean> =>
  messages.length === 0 ||
  askUser({
    text: `Удалить чат «${title}»? Журнал беседы исчезнет. ${losses}`.trim(),
    confirm: 'Удалить',
    danger: true,
  })
