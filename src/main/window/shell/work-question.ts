import type { MessageBox } from '#desktop'

const MOST_NAMED = 8

/** Nothing goes on by itself after it: whoever believes that goes home, and finds nothing done. */
export function questionAboutWork(titles: readonly string[]): MessageBox {
  const more = titles.length - MOST_NAMED
  const named = [...titles.slice(0, MOST_NAMED), ...(more > 0 ? [`…и ещё ${more}`] : [])]
  return {
    type: 'warning',
    title: 'YeltoCode',
    message: titles.length === 1 ? 'Задача ещё в работе.' : `В работе остаются задачи: ${titles.length}.`,
    detail: [
      ...named,
      '',
      'Если выйти, агенты и проверки остановятся, и сама собой работа не продолжится. Чтобы она шла дальше, сверните окно.',
    ].join('\n'),
    buttons: ['Выйти', 'Отмена'],
    defaultButton: 1,
  }
}
