const NAMED = `smile 😄, grin 😁, joy 😂, wink 😉, thinking 🤔, sweat 😅, cry 😢, scream 😱, sunglasses 😎, heart ❤️,
  broken-heart 💔, star ⭐, sparkles ✨, fire 🔥, boom 💥, tada 🎉, confetti 🎊, thumbsup 👍, thumbsdown 👎, clap 👏,
  wave 👋, ok-hand 👌, muscle 💪, pray 🙏, point-right 👉, eyes 👀, brain 🧠, bulb 💡, zap ⚡, rocket 🚀, bug 🐛, check ✅,
  x ❌, warning ⚠️, question ❓, exclamation ❗, pin 📌, paperclip 📎, memo 📝, book 📖, books 📚, folder 📁, inbox 📥,
  outbox 📤, calendar 📅, clock 🕐, hourglass ⏳, chart-up 📈, chart-down 📉, clipboard 📋, package 📦, mag 🔍, lock 🔒,
  unlock 🔓, key 🔑, hammer 🔨, wrench 🔧, gear ⚙️, link 🔗, scissors ✂️, trophy 🏆, medal 🏅, target 🎯, flag 🚩, bell 🔔,
  speech 💬, thought 💭, bank 🏦, money 💰, dollar 💵, credit-card 💳, email 📧, phone 📱, computer 💻, keyboard ⌨️,
  printer 🖨️, camera 📷, video 🎥, music 🎵, art 🎨, game 🎮, coffee ☕, tea 🍵, pizza 🍕, cake 🎂, apple 🍎, sun ☀️, moon 🌙,
  cloud ☁️, rain 🌧️, snow ❄️, rainbow 🌈, tree 🌳, flower 🌸, leaf 🍃, earth 🌍, mountain ⛰️, house 🏠, office 🏢, car 🚗,
  plane ✈️, ship 🚢, train 🚆, dog 🐶, cat 🐱, bird 🐦, fish 🐟, bee 🐝, turtle 🐢, owl 🦉, unicorn 🦄, ghost 👻, robot 🤖,
  alien 👽, skull 💀, crown 👑, gem 💎, gift 🎁, balloon 🎈, 100 💯`;

/** Names and what they stand for, in the order in which they are offered. */
export const EMOJI_SHORTCODES: readonly (readonly [name: string, emoji: string])[] = NAMED.split(/,\s+/).map((pair) => {
  const [name, emoji] = pair.split(' ');
  return [name!, emoji!];
});
