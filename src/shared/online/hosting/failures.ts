/** Why a server can't be used whose owner has not let the application in yet. */
export const KEY_REFUSED = 'Сервер не пустил ключ приложения YeltoCode'
