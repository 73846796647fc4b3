import type { DesktopWindow, MessageBox } from '#desktop'
import { HARNESS_CAPS, KNOWN_PROGRAMS } from '#shared/programs/harness'

const MOST_NAMED = 8
const MINIMISE = 'Чтобы она шла дальше, сверните окно.'
const GOES_ON = 'Продолжить её можно будет при следующем запуске.'
const resumed = KNOWN_PROGRAMS.map((id) => HARNESS_CAPS[id]).filter(({ resume }) => resume !== 'none')
const SOME_GO_ON = `Продолжить её при следующем запуске можно будет только в панелях ${resumed.map(({ label }) => label).join(', ')}.`

/**
 * The titles of what would stop with the application: the user is asked before he ends it. That takes a page that objects to
 * its closing meanwhile (`holdWindow`): else the window is gone before anybody could ask.
 */
export interface AtWork {
  /** In panes. */
  agents(): readonly string[]
  /** One of them at least can't go on later: its program begins anew with each start, or was started by hand in a terminal. */
  forget(): boolean
  /** What runs besides: the user's own in terminals, and what agents at rest have left in the background. */
  programs(): Promise<readonly string[]>
  /** Their agents answer, ask the user, or will go on by themselves. */
  chats(): readonly string[]
  tasks(): readonly string[]
  /** Files that come to a browser pane. */
  downloads(): readonly string[]
  /** Apps that are on their way to a server. */
  publications(): readonly string[]
  /** Web pages may ask him themselves, over this window. False: he stays in one. */
  mayLeavePages(window: DesktopWindow): Promise<boolean>
}

function questionsAbout(titles: readonly string[], message: string, ends: string): MessageBox[] {
  if (titles.length === 0) return []
  const more = titles.length - MOST_NAMED
  const named = [...titles.slice(0, MOST_NAMED), ...(more > 0 ? [`…и ещё ${more}`] : [])]
  const box: MessageBox = {
    type: 'warning',
    title: 'YeltoCode',
    message,
    detail: [...named, '', ends].join('\n'),
    buttons: ['Выйти', 'Отмена'],
    defaultButton: 1,
  }
  return [box]
}

/** Nothing goes on by itself after it: whoever believes that goes home, and finds nothing done. */
export async function questionsAboutWork(atWork: AtWork): Promise<MessageBox[]> {
  const programs = await atWork.programs()
  const agents = [...atWork.agents(), ...atWork.chats()]
  const tasks = atWork.tasks()
  const downloads = atWork.downloads()
  const publications = atWork.publications()
  return [
    ...questionsAbout(
      agents,
      agents.length === 1 ? 'Агент ещё работает или ждёт вас.' : `Агенты ещё работают или ждут вас: ${agents.length}.`,
      `Если выйти, работа прервётся. ${atWork.forget() ? SOME_GO_ON : GOES_ON} ${MINIMISE}`,
    ),
    ...questionsAbout(
      programs,
      programs.length === 1 ? 'Программа ещё выполняется.' : `Программы ещё выполняются: ${programs.length}.`,
      'Если выйти, эта работа прервётся. Чтобы она шла дальше, сверните окно.',
    ),
    ...questionsAbout(
      tasks,
      tasks.length === 1 ? 'Задача ещё в работе.' : `В работе остаются задачи: ${tasks.length}.`,
      `Если выйти, агенты и проверки остановятся, и сама собой работа не продолжится. ${MINIMISE}`,
    ),
    ...questionsAbout(
      downloads,
      downloads.length === 1 ? 'Файл ещё скачивается.' : `Файлы ещё скачиваются: ${downloads.length}.`,
      'Если выйти, скачивание прервётся. Чтобы оно закончилось, сверните окно.',
    ),
    ...questionsAbout(
      publications,
      publications.length === 1 ? 'Публикация на сервер ещё идёт.' : `Публикации ещё идут: ${publications.length}.`,
      'Если выйти, публикация прервётся. Чтобы она закончилась, сверните окно.',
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
