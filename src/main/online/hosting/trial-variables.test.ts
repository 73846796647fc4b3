import { expect, it } from 'vitest'
import { toldTrial } from './trial-variables.ts'

const PAYMENTS = 'Оплата в тестовом режиме'
const LETTERS = 'Письма посетителям не придут'

it.each<[env: Record<string, string>, told: RegExp]>([
  [{ STRIPE_KEY: 'pk_test_51H', BOT_TOKEN: '7:AA' }, RegExp(`^${PAYMENTS}: STRIPE_KEY\\.`)],
  [{ YOOKASSA: `test_${'aB-9'.repeat(10)}`, PAYMENT_TOKEN: '381764678:TEST:12' }, /: YOOKASSA, PAYMENT_TOKEN\./],
  [
    { STRIPE_KEY: 'pk_live_51H', CLERK_SECRET_KEY: 'sk_test_1', JWT: 'test_secret_for_the_sessions_of_this_site' },
    /^$/,
  ],
  [{ MAIL_MAILER: 'log', MAIL_HOST: '127.0.0.1' }, RegExp(`^${LETTERS}: MAIL_MAILER\\.`)],
  [{ MAIL_MAILER: 'smtp', MAIL_HOST: 'mailpit', REDIS_HOST: 'localhost' }, /: MAIL_HOST\./],
  [{ MAIL_MAILER: 'resend', MAIL_HOST: '127.0.0.1', SMTP_HOST: 'live.smtp.mailtrap.io' }, /^$/],
  [{ SMTP_URL: 'smtp://a:b@sandbox.smtp.mailtrap.io:2525', EMAIL_HOST: 'localhost' }, /: SMTP_URL, EMAIL_HOST\./],
  [{ EMAIL_BACKEND: 'django.core.mail.backends.console.EmailBackend' }, /: EMAIL_BACKEND\./],
  [{ EMAIL_BACKEND: 'django.core.mail.backends.smtp.EmailBackend', EMAIL_HOST: 'smtp.shop.example' }, /^$/],
])('whoever publishes %j reads what works only for him', (env, told) => {
  expect(toldTrial(Object.keys(env), env)).toMatch(told)
})

it('of what the server keeps nothing is told', () => {
  expect(toldTrial([], { STRIPE_KEY: 'sk_test_1' })).toBe('')
  expect(toldTrial(['MAIL_HOST'], { MAIL_MAILER: 'smtp', MAIL_HOST: 'mailpit' })).toBe('')
})
