import type { MessageBox } from '#desktop'

const MOST_NAMED = 8

/** Nothing goes on by itself after it: whoever believes that goes home, and finds nothing done. */
export function questionsAboutWork(titles: readonly string[]): MessageBox[] {
  if (titles.length === 0) return []
  const more = titles.length - MOST_NAMED
  const named = [...titles.slice(0, MOST_NAMED), ...(more > 0 ? [`…и ещё ${more}`] : [])]
  const box: MessageBox = {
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
  return [box]
}

/** By then the disk has refused them several times. */
export function questionsAboutDisk(problems: readonly string[]): MessageBox[] {
  if (problems.length === 0) return []
  const detail = [
    ...problems,
    '',
    'Если выйти сейчас, эти изменения пропадут. Когда диск снова доступен, они запишутся сами.',
  ]
  return [
    {
      type: 'warning',
      title: 'YeltoCode',
      message: 'Не всё записано на диск.',
      detail: detail.join('\n'),
      buttons: ['Выйти', 'Отмена'],
      defaultButton: 1,
    },
  ]
}
