import { useAccountInfo } from './use-account-info.ts'

/** What a view says whose service finds nobody signed in. The service may no longer know a sign-in that is still kept here. */
export function SignInHint({ children }: { children: string }): string {
  const { hasSession } = useAccountInfo()
  return hasSession ? 'Вход в аккаунт устарел: выйдите из аккаунта и войдите снова.' : children
}
