// Every text of the download page, in English and Ukrainian.
export const ukrainian = {
  'Tessarine for your computer': 'Tessarine для комп’ютера',
  'The team’s encrypted messenger as an application for macOS and Windows.':
    'Зашифрований месенджер команди як застосунок для macOS і Windows.',
  Download: 'Завантажити',
  'Choose your system below.': 'Виберіть свою систему нижче.',
  'Apple Silicon: M1 and later': 'Apple Silicon: M1 і новіші',
  'Intel processor': 'Процесор Intel',
  'Windows 10 and 11': 'Windows 10 і 11',
  'Its own window': 'Власне вікно',
  'Chats without a browser tab, in the tray when closed.': 'Чати без вкладки браузера; у треї, коли вікно закрите.',
  'Notifications and sound': 'Сповіщення і звук',
  'System notifications, an unread counter on the icon.': 'Системні сповіщення, лічильник непрочитаних на значку.',
  'Updates itself': 'Оновлюється сам',
  'A new version installs from a question in the app.': 'Нова версія встановлюється з вікна в застосунку.',
  'The same encryption': 'Те саме шифрування',
  'Keys stay on your computer, as on the site.': 'Ключі лишаються на вашому комп’ютері, як і на сайті.',
  'First start': 'Перший запуск',
  'The system asks once: the app is shared within the team and does not go through Apple’s or Microsoft’s store review. Later versions install themselves.':
    'Система запитає один раз: застосунок поширюється всередині команди й не проходить перевірку магазинів Apple чи Microsoft. Наступні версії встановлюються самі.',
  '← Back to Tessarine': '← До Tessarine',
  'Open the downloaded disk image and drag Tessarine into Applications. It needs macOS 13 or later.':
    'Відкрийте завантажений образ диска й перетягніть Tessarine до «Програм». Потрібна macOS 13 або новіша.',
  'Open it from Applications. If macOS says that the developer cannot be verified, allow it under System Settings, Privacy & Security, “Open Anyway”. On macOS 13 and 14, open it from the app’s context menu instead.':
    'Відкрийте застосунок із «Програм». Якщо macOS скаже, що не може перевірити розробника, дозвольте запуск у Системних параметрах: «Приватність і безпека», «Все одно відкрити». На macOS 13 і 14 відкрийте застосунок із його контекстного меню.',
  'Allow notifications when the app asks.': 'Дозвольте сповіщення, коли застосунок запитає.',
  'Run the downloaded installer. It needs no administrator rights.':
    'Запустіть завантажений інсталятор. Права адміністратора йому не потрібні.',
  'If “Windows protected your PC” appears, choose “More info” and then “Run anyway”.':
    'Якщо з’явиться вікно «Система Windows захистила ваш ПК», виберіть «Докладніше», а потім «Усе одно запустити».',
  'The app starts by itself and stays in the tray.': 'Застосунок запуститься сам і залишиться в треї.',
};
