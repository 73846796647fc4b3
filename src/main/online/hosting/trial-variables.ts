/**
 * Of payment services. Clerk, which logs visitors in, has keys that begin like those of Stripe. Words alone, as in
 * "test_secret_for_the_sessions_of_this_site", are none.
 */
const TRIAL_KEY = /^(?:(?:sk|pk|rk)_test_|test_(?=.*[A-Z])(?=.*\d)[\w-]{30}|\d+:TEST:)/
const LOGS_IN = /clerk/i

/** Services and backends that show letters to their developer alone. */
const KEEPS_LETTERS =
  /(?<!\b(?:live|bulk)\.)smtp\.mailtrap\.io|\bethereal\.email|^django\.core\.mail\.backends\.(?:console|dummy|filebased|locmem)\./
const OWN_MAIL_SERVER = /^(?:localhost|127\.0\.0\.1|mailpit|mailhog)$/i

type Variables = Readonly<Record<string, string>>

function losesLetters(name: string, env: Variables, mailer: string): boolean {
  const value = env[name] ?? ''
  if (name === 'MAIL_MAILER') return mailer === 'log' || mailer === 'array'
  // Laravel's settings name a server also where it asks none.
  return KEEPS_LETTERS.test(value) || (/smtp|mail/i.test(name) && OWN_MAIL_SERVER.test(value) && mailer === 'smtp')
}

/** What the developer doesn't notice: with his test card he can pay, and letters arrive in his own test mailbox. */
export function toldTrial(names: readonly string[], env: Variables): string {
  const payments = names.filter((name) => TRIAL_KEY.test(env[name] ?? '') && !LOGS_IN.test(name)).join(', ')
  // The server may keep another one, which nobody here knows.
  const isKept = Object.hasOwn(env, 'MAIL_MAILER') && !names.includes('MAIL_MAILER')
  const mailer = isKept ? '' : (env.MAIL_MAILER ?? 'smtp')
  const letters = names.filter((name) => losesLetters(name, env, mailer)).join(', ')
  const told = [
    payments &&
      `Оплата в тестовом режиме: ${payments}. Настоящие карты не пройдут, а тестовой оплатит кто угодно. Впишите боевой ключ у приложения в «Переменных» и опубликуйте снова.`,
    letters && `Письма посетителям не придут: ${letters}. Впишите настоящую почту у приложения в «Переменных».`,
  ]
  return told.filter(Boolean).join(' ')
}
