import type { DesktopWindow, MessageBox } from '#desktop'
import { HARNESS_CAPS, KNOWN_PROGRAMS } from '#shared/programs/harness'

const MOST_NAMED = 8
const MINIMISE = 'Чтобы работа шла дальше, сверните окно.'
const GOES_ON = 'Беседу с агентом можно будет продолжить при следующем запуске.'
const resumed = KNOWN_PROGRAMS.map((id) => HARNESS_CAPS[id]).filter(({ resume }) => resume !== 'none')
const SOME_GO_ON = `Беседу с агентом при следующем запуске можно будет продолжить только в панелях ${resumed.map(({ label }) => label).join(', ')}.`

/**
 * The titles of what would stop with the application: the user is asked before he ends it. That takes a page that objects to
 * its closing meanwhile (`holdWindow`): else the window is gone before anybody could ask.
 */
export interface AtWork {
  /** In panes. */
  agents(): readonly string[]
  /** One of them at least can't go on later: its program begins anew with each start, or was started by hand in a terminal. */
  forget(): boolean
  /** What runs besides: the user's own in terminals, and what agents have left in the background. */
  programs(): Promise<readonly string[]>
  /** Their agents answer, ask the user, or will go on by themselves. */
  chats(): readonly string[]
  tasks(): readonly string[]
  /** Files that come to a browser pane. */
  downloads(): readonly string[]
  /** Apps that are on their way to a server. */
  publications(): readonly string[]
  /** They are just getting data of another one. */
  profiles(): readonly string[]
  /** Web pages may ask him themselves, over this window. False: he stays in one. */
  mayLeavePages(window: DesktopWindow): Promise<boolean>
}

/** Work of one kind, and what its end means to the user. */
interface Ending {
  titles: readonly string[]
  message: string
  ends: string
}

function listOf(titles: readonly string[], most: number): string {
  const more = titles.length - most
  return [...titles.slice(0, most), ...(more > 0 ? [`…и ещё ${more}`] : [])].join('\n')
}

const aboutOne = ({ titles, message, ends }: Ending) => ({
  message,
  detail: `${listOf(titles, MOST_NAMED)}\n\n${ends}`,
})

function aboutAll(endings: readonly Ending[], goesOn: string) {
  const most = Math.ceil(MOST_NAMED / endings.length)
  const lists = endings.map(({ titles, message }) => `${message}\n${listOf(titles, most)}`)
  const ends = ['Если выйти, всё это прервётся и само не продолжится.', goesOn, MINIMISE].filter(Boolean).join(' ')
  return { message: 'Ещё не всё закончено.', detail: [...lists, ends].join('\n\n') }
}

/** One for all. Nothing goes on by itself after it: whoever believes that goes home, and finds nothing done. */
export async function questionsAboutWork(atWork: AtWork): Promise<MessageBox[]> {
  const programs = await atWork.programs()
  const agents = [...atWork.agents(), ...atWork.chats()]
  const tasks = atWork.tasks()
  const downloads = atWork.downloads()
  const publications = atWork.publications()
  const profiles = atWork.profiles()
  const goesOn = atWork.forget() ? SOME_GO_ON : GOES_ON
  const endings: Ending[] = [
    {
      titles: agents,
      message:
        agents.length === 1
          ? 'Агент ещё работает или ждёт вас.'
          : `Агенты ещё работают или ждут вас: ${agents.length}.`,
      ends: `Если выйти, работа прервётся. ${goesOn} ${MINIMISE}`,
    },
    {
      titles: programs,
      message: programs.length === 1 ? 'Программа ещё выполняется.' : `Программы ещё выполняются: ${programs.length}.`,
      ends: `Если выйти, работа прервётся. ${MINIMISE}`,
    },
    {
      titles: tasks,
      message: tasks.length === 1 ? 'Задача ещё в работе.' : `В работе остаются задачи: ${tasks.length}.`,
      ends: `Если выйти, агенты и проверки остановятся, и сама собой работа не продолжится. ${MINIMISE}`,
    },
    {
      titles: downloads,
      message: downloads.length === 1 ? 'Файл ещё скачивается.' : `Файлы ещё скачиваются: ${downloads.length}.`,
      ends: 'Если выйти, скачивание прервётся. Чтобы оно закончилось, сверните окно.',
    },
    {
      titles: publications,
      message:
        publications.length === 1 ? 'Публикация на сервер ещё идёт.' : `Публикации ещё идут: ${publications.length}.`,
      ends: 'Если выйти, публикация прервётся. Чтобы она закончилась, сверните окно.',
    },
    {
      titles: profiles,
      message: 'Данные ещё копируются в профиль.',
      ends: 'Если выйти, скопируется не всё. Чтобы копирование закончилось, сверните окно.',
    },
  ].filter(({ titles }) => titles.length > 0)
  const [first, ...others] = endings
  if (!first) return []
  const text = others.length > 0 ? aboutAll(endings, agents.length > 0 ? goesOn : '') : aboutOne(first)
  return [{ type: 'warning', title: 'YeltoCode', ...text, buttons: ['Выйти', 'Отмена'], defaultButton: 1 }]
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
