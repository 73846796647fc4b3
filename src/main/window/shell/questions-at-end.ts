import type { MessageBox } from '#desktop'

const MOST_NAMED = 8

/** The titles of what would stop with the application: the user is asked before he ends it. */
export interface AtWork {
  /** In panes. */
  agents(): readonly string[]
  tasks(): readonly string[]
}

function questionsAbout(titles: readonly string[], message: string, ends: string): MessageBox[] {
  if (titles.length === 0) return []
  const more = titles.length - MOST_NAMED
  const named = [...titles.slice(0, MOST_NAMED), ...(more > 0 ? [`…и ещё ${more}`] : [])]
  const box: MessageBox = {
    type: 'warning',
    title: 'YeltoCode',
    message,
    detail: [...named, '', `${ends} Чтобы она шла дальше, сверните окно.`].join('\n'),
    buttons: ['Выйти', 'Отмена'],
    defaultButton: 1,
  }
  return [box]
}

/** Nothing goes on by itself after it: whoever believes that goes home, and finds nothing done. */
export function questionsAboutWork(atWork: AtWork): MessageBox[] {
  const agents = atWork.agents()
  const tasks = atWork.tasks()
  return [
    ...questionsAbout(
      agents,
      agents.length === 1 ? 'Агент ещё работает или ждёт вас.' : `Агенты ещё работают или ждут вас: ${agents.length}.`,
      'Если выйти, работа прервётся. Продолжить её можно будет при следующем запуске.',
    ),
    ...questionsAbout(
      tasks,
      tasks.length === 1 ? 'Задача ещё в работе.' : `В работе остаются задачи: ${tasks.length}.`,
      'Если выйти, агенты и проверки остановятся, и сама собой работа не продолжится.',
    ),
  ]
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
