import { onReturn, useLoad } from '#pages/kit/ui'
import { useAccountStore } from './store.ts'

export const NO_SERVICE = 'Вход в аккаунт не настроен: в этой сборке нет адреса службы.'

const ask = () => yelto.accountGet()
const askService = () => yelto.accountService()

/** Another profile, or the dialog, may have signed in or out meanwhile. */
function watch(changed: () => void): () => void {
  const ends = [useAccountStore.subscribe(changed), onReturn(changed)]
  return () => {
    for (const end of ends) end()
  }
}

/** Where one signs in; undefined until that is known. */
export const useAccountService = () => useLoad(askService).value

export function useAccountInfo() {
  const { value: account, error, loading, reload } = useLoad(ask, { watch, otherwise: 'Не удалось загрузить аккаунт' })
  return { account, error, loading: loading && !account, hasSession: !!account?.email, reload }
}
