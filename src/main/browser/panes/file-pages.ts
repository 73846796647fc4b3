// A page that was opened from a file gets only what lies in its folder. It looks broken then, so its pane says why.

import type { WebScript } from '#desktop'
import { AUTOFILL_WORLD } from './logins/autofill.ts'
import { watchRefused } from './refused.in-page.ts'

export const REFUSED = 'refused'
export const FROM_FILE =
  'Страница открыта из файла, поэтому часть её картинок, стилей или скриптов не загрузилась. ' +
  'Попросите агента: «Запусти сайт локально и покажи его в браузере».'

export const filePageScript: WebScript = {
  // The autofill has nothing to do in such pages, and each further world would cost every frame of every page.
  world: AUTOFILL_WORLD,
  source: `if (location.protocol === 'file:') (${watchRefused})(() => yeltoPost('${REFUSED}'))`,
}
