import { startPage } from '#pages/app/entry'
import { isNotifyWindow, isShotWindow } from '#pages/kit/system'

// A window loads the script of its own kind only; the first row that fits decides.
void startPage([
  { fits: isNotifyWindow, load: () => import('#pages/programs/notices/window') },
  { fits: isShotWindow, load: () => import('#pages/screenshots') },
  { fits: () => true, load: () => import('#pages/app/root') },
])
