/*
 * Supplies the demo's chats between two people, and Marcus's chat with himself, as plain data. A
 * plan joins two sources: `script` holds the newest messages word for word, while `past` asks for
 * generated ones, which olderMessages builds from banks of small talks and places before the
 * scripted ones' start or another given end. The plan without `past` gets no generated messages.
 * Where `only` is 'uk', olderMessages counts just the people whose `speaks` is 'uk' and throws if
 * no talk fits so few speakers, so both people there should speak Ukrainian.
 */
import type { ChatPlan } from './chats';

/**
 * Limits the older messages to talks of the 'friendly' kind: friendly(240, 400) asks for 240
 * messages on weekdays within about 400 days. olderMessages reads `talk` and `days` from here, but
 * takes the number to generate from its own `count` argument. The return type is that of an
 * optional field and so includes undefined, although an object always comes back. The Ukrainian
 * plans therefore need `!` before they spread it and add `only`; without it, the spread would have
 * optional fields, which the type of `past` rejects.
 */
const friendly = (messages: number, days: number): ChatPlan['past'] => ({ talk: ['friendly'], messages, days });

/** Direct chats, and one person's saved messages. */
export const DIRECT: readonly ChatPlan[] = [
  {
    key: 'notes',
    people: ['marcus'],
    script: `
@ 20d 18:20
marcus: West gable: 2 mm since March. Ask Andrii about a second sensor.
@ 11d 21:03
marcus: Книга для вивчення: «Тіні забутих предків»
@ 6d 12:40
marcus: [photo plan 3] Ground floor as it really is
@ 3d 08:15
marcus: **Packing for Kyiv**
1. Boots
2. Passport
3. Tom's folding rule (give it back this time!)
@ 20h
marcus: Taras on the phone: brass-kettle-1871
marcus: Quote for the talk: "An old building is a letter to people who weren't born yet."
`,
  },
  {
    key: 'marcus-olena',
    people: ['marcus', 'olena'],
    past: friendly(240, 400),
    pinned: ['marcus'],
    script: `
@ 1d 18:05
olena: Thank you for today. I was more nervous than I looked.
marcus: You looked like you had built the thing yourself.
olena: In a way we will now. ❤️ {❤️ marcus}
@ 2h
marcus: Flight lands at 14:20 on Monday. Do I bring my own helmet?
olena: We have one with your name on it. Sofia painted it.
olena: [photo paint 1] These were the colours to choose from. She took the second.
marcus: Of course she did. {😂 olena}
olena: [call video 754]
@ 6m
# unread marcus
olena: One more thing before I forget
olena: The ministry asks for **one** page about the roof of the mill as an example. Could you write it by Wednesday?
`,
  },
  {
    key: 'marcus-daniel',
    people: ['marcus', 'daniel'],
    past: friendly(310, 380),
    script: `
@ 1d 17:30
daniel: Can you bring the long tape tomorrow?
marcus: Already in the car.
marcus: [call answered 95]
@ 80m
daniel: You have to hear this. It's the pump in the cellar.
daniel: [voice 9]
marcus: That's a bearing. Switch it off before it switches itself off.
daniel: Off. You're right, it's warm. {👍 marcus}
marcus: [photo hills 2] Look what's behind the hill by the way
daniel: Now I want to be there instead of here.
marcus: [round]
`,
  },
  {
    key: 'marcus-sofia',
    people: ['marcus', 'sofia'],
    past: friendly(180, 300),
    script: `
@ 2d 12:10
sofia: Do you prefer the railing in oak or in steel?
marcus: Oak where hands go, steel where loads go.
sofia: That's going into my notebook. {❤️ marcus}
@ 35m
# unread marcus
sofia: [file Handrail section.pdf] Section through the handrail, please be honest
sofia: Honest but kind
`,
  },
  {
    key: 'marcus-andrii',
    people: ['marcus', 'andrii'],
    past: friendly(150, 260),
    script: `
@ 1d 11:15
andrii: I checked your load case. Row 14 uses kilonewtons, row 15 uses tonnes.
marcus: Oh no.
andrii: The result is still fine. You were lucky.
marcus: I prefer "robust". {😂 andrii}
@ 4h
andrii: [call missed]
andrii: Nothing urgent, I only wanted to talk about the sensor
marcus: Sorry, I was on the roof. Calling you at four.
`,
  },
  {
    key: 'marcus-grace',
    people: ['marcus', 'grace'],
    past: friendly(120, 350),
    script: `
@ 3d 14:20
grace: Your card payment in Hull: "Fish & Chips, two persons". Who was the second person?
marcus: Also me.
grace: Approved. {😂 marcus}
`,
  },
  {
    key: 'marcus-taras',
    people: ['marcus', 'taras'],
    past: friendly(90, 200),
    script: `
@ 8d 10:10
taras: Your old laptop is ready, I replaced the fan.
marcus: It's so quiet that I thought it was off.
taras: It was off. I switched it on now.
@ 27h
marcus: Is there a safe way to send somebody the code of the safe?
taras: Here, as a secret: it opens with a password and disappears. Tell the password on the phone, never in writing.
marcus: Thank you! {👍 taras}
@ 5h
taras: [secret brass-kettle-1871] The safe in the corn exchange: 31, 7, 22, then turn back once.
`,
  },
  {
    key: 'marcus-priya',
    people: ['marcus', 'priya'],
    past: friendly(140, 240),
    script: `
@ 2d 16:45
priya: I found the name of the miller! Eliza Hartley, 1871 to 1899.
marcus: A woman?
priya: For 28 years. And nobody ever wrote about her.
marcus: Until now. {❤️ priya}
priya: [photo books 7] Archive, third shelf, behind everything else
@ 7h
priya: [from Helen Moore] A woman ran this mill for 28 years. That is our opening story, and I will hear no other.
marcus: Please say yes.
`,
  },
  {
    key: 'marcus-iryna',
    people: ['marcus', 'iryna'],
    past: friendly(70, 180),
    script: `
@ 5d 09:50
iryna: Your parcel is at the front desk. It ticks.
marcus: It's a clock.
iryna: Good. I moved it away from the visitors anyway. {😂 marcus}
`,
  },
  {
    key: 'marcus-tom',
    people: ['marcus', 'tom'],
    past: friendly(200, 420),
    script: `
@ 4d 07:55
tom: Have you seen my folding rule?
marcus: The old one with the brass ends?
tom: Yes.
marcus: …No.
tom: Marcus.
marcus: I'll bring it back tomorrow. {😡 tom; ❤️ tom}
`,
  },
  {
    key: 'marcus-helen',
    people: ['marcus', 'helen'],
    past: friendly(60, 130),
    script: `
@ 9d 13:00
helen: The radio would like to talk to an engineer who can explain things.
marcus: Do we have one?
helen: Thursday at ten. Wear something nice.
marcus: On the radio?
helen: It changes your voice. {😂 marcus}
`,
  },
  {
    key: 'olena-sofia',
    people: ['olena', 'sofia'],
    past: { ...friendly(220, 300)!, only: 'uk' },
    script: `
@ 1d 19:10
sofia: Я досі не вірю, що ми виграли.
olena: Я тричі перечитала лист. {❤️ sofia}
@ 50m
# unread olena
sofia: Надіслала Маркусові переріз поруччя. Тримай кулаки!
`,
  },
  {
    key: 'olena-andrii',
    people: ['olena', 'andrii'],
    past: { ...friendly(170, 260)!, only: 'uk' },
    script: `
@ 2d 15:15
andrii: Для вежі потрібен окремий розрахунок, годинник важить 400 кілограмів.
olena: Чотириста?!
andrii: Разом із дзвоном. {😮 olena}
@ 5h
olena: Бюджет на датчики погодила.
andrii: Дякую! Замовляю. {👍 olena}
`,
  },
  {
    key: 'olena-iryna',
    people: ['olena', 'iryna'],
    past: { ...friendly(130, 220)!, only: 'uk' },
    script: `
@ 1d 08:40
iryna: Квитки на потяг купила, місця біля вікна.
olena: Ти найкраща! {❤️ iryna}
`,
  },
];
