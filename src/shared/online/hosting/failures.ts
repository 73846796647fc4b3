/** Why a server can't be used whose owner has not let the application in yet. */
export const KEY_REFUSED = 'Сервер не пустил ключ приложения YeltoCode'
/** The same of a rented one: the cloud lets in only the computer that has ordered it. */
export const RENTED_REFUSED =
  'Сервер не пустил ключ этого компьютера. Если вы заказали его с другого, попросите там агента выполнить на сервере команду, которую этот компьютер показывает в «Хостинге», в разделе «Ключ приложения». Сам сервер не удаляйте: приложения на нём пропадут.'
/** Why a server can't be used that is switched off, or still starting. */
export const NO_ANSWER = 'Сервер не отвечает по SSH'
/** Why a server can't be used that has too much to do. */
export const TOO_SLOW = 'Сервер слишком долго не отвечал'
/** Why an operation has ended half-way, as when the computer has slept. */
export const BROKEN_OFF = 'Связь с сервером прервалась'
/** The same, when ssh does not say why. */
export const UNEXPLAINED = 'SSH завершился с ошибкой'
/** Why nobody can tell which servers the user has. */
export const SERVERS_HIDDEN = 'Облако YeltoCode не отвечает, и его серверов не видно'

const NAME_TAKEN = 'На сервере уже есть приложение'

/** `source`: the folder that it was published from; earlier versions did not note it. */
export const nameTaken = (app: string, source?: string | null): string =>
  `${NAME_TAKEN} ${app}: ${source ? `оно из папки ${source}` : 'сервер не помнит, из какой оно папки'}.`

/** A publication was refused that would replace an application of another folder. */
export const isNameTaken = (reason: string): boolean => reason.includes(NAME_TAKEN)
