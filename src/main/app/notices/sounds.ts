import type { AppPage } from '#desktop'
import type { NoticeSound } from '#shared/programs/notices'

/**
 * Pages play the sounds. One that has crashed or is loaded anew hears nothing: it gets the newest as soon as it is there
 * again.
 */
export function createSounds(pageInUse: () => AppPage | undefined) {
  const deaf = new WeakSet<AppPage>()
  let missed: NoticeSound | undefined

  function play(sound: NoticeSound): void {
    const page = pageInUse()
    missed = page && deaf.has(page) ? sound : undefined
    if (!missed) page?.send('notify:sound', sound)
  }

  return {
    play,
    watch(page: AppPage): void {
      page.on('gone', () => void deaf.add(page))
      page.on('navigated', ({ sameDocument }) => {
        if (!sameDocument) deaf.add(page)
      })
    },
    /** The page has told something, so it also listens. */
    listens(page: AppPage): void {
      deaf.delete(page)
      if (missed && page === pageInUse()) play(missed)
    },
  }
}
