const words = (text: string): readonly string[] => text.split(' ');

/** The reaction picker's categories. Calls are verified by position in some of them: the order, and each emoji, are part of that format. */
export const EMOJI = {
  smileys: words(
    '😀 😃 😄 😁 😆 😅 🤣 😂 🙂 🙃 😉 😊 😇 🥰 😍 🤩 😘 😗 😚 😋 😛 😜 🤪 😝 🤑 🤗 🤭 🤫 🤔 🤐 🤨 😐 😑 😶 😏 😒 🙄 😬 😮‍💨 🤥 😌 😔 😪 🤤 😴 😷 🤒 🤕 🤢 🤮 🥵 🥶 🥴 😵 🤯 🤠 🥳 😎 🤓 🧐 😕 😟 🙁 😮 😯 😲 😳 🥺 😦 😧 😨 😰 😥 😢 😭 😱 😖 😣 😞 😓 😩 😫 🥱 😤 😡 😠 🤬 😈 💀 💩 🤡 👻 👽 🤖',
  ),
  gestures: words('👍 👎 👌 🤌 🤏 ✌️ 🤞 🤟 🤘 🤙 👈 👉 👆 👇 ☝️ ✋ 🤚 🖐️ 🖖 👋 🤝 🙏 ✍️ 💪 👏 🙌 👐 🤲 🫶 👀 🧠'),
  hearts: words('❤️ 🧡 💛 💚 💙 💜 🖤 🤍 🤎 💔 ❣️ 💕 💞 💓 💗 💖 💘 💝 💯 💢 💥 💫 💦 💨 🔥 ✨ ⭐ 🌟'),
  animals: words(
    '🐶 🐱 🐭 🐹 🐰 🦊 🐻 🐼 🐨 🐯 🦁 🐮 🐷 🐸 🐵 🙈 🙉 🙊 🐔 🐧 🐦 🦆 🦉 🐺 🐴 🦄 🐝 🦋 🐌 🐞 🐢 🐍 🐙 🐬 🐳 🦈 🌵 🌲 🌴 🌱 🍀 🌸 🌹 🌻 🌞 🌙 ⚡ ☔ ❄️',
  ),
  food: words(
    '🍏 🍎 🍐 🍊 🍋 🍌 🍉 🍇 🍓 🍒 🍑 🥭 🍍 🥥 🥝 🍅 🥑 🥦 🌽 🥕 🥐 🍞 🧀 🥚 🍳 🥓 🍔 🍟 🍕 🌭 🥪 🌮 🍝 🍣 🍰 🎂 🍩 🍪 🍫 🍿 ☕ 🍵 🍺 🍻 🥂 🍷 🥃 🍸',
  ),
  activity: words('⚽ 🏀 🏈 ⚾ 🎾 🏐 🎱 🏓 🏸 🥅 ⛳ 🏆 🥇 🎯 🎮 🎲 🧩 🎨 🎬 🎤 🎧 🎸 🎹 🎉 🎊 🎁 🎈'),
  travel: words('🚗 🚕 🚌 🚑 🚒 🚓 🚲 🛴 ✈️ 🚀 🛸 🚁 ⛵ 🚢 🏠 🏢 🏥 🏦 🏫 ⛪ 🗽 🗼 🏰 🌋 🏖️ 🌍 🗺️ ⏰ ⌛'),
  objects: words('💻 🖥️ ⌨️ 🖱️ 📱 ☎️ 📷 🎥 💡 🔦 📚 📖 📝 ✏️ 📌 📎 ✂️ 📁 📅 📊 📈 📉 🔒 🔓 🔑 🗝️ 🔨 🛠️ ⚙️ 💰 💳 📦 ✉️ 📧 🔔'),
  symbols: words('✅ ☑️ ✔️ ❌ ❎ ➕ ➖ ❓ ❗ ‼️ ⁉️ ⚠️ 🚫 ⛔ 🔴 🟠 🟡 🟢 🔵 🟣 ⚫ ⚪ 🔺 🔻 🔶 🔷 🆗 🆕 🆒 🔝 🔜 ♻️'),
} as const;

export type EmojiCategory = keyof typeof EMOJI;

/** Offered with every message. */
export const QUICK_REACTIONS = ['👍', '❤️', '😂', '😮', '😢', '🙏', '🔥', '👎'] as const;
