import type { LanguageCode } from '@/services/translation/language-names';

type Phrase = Readonly<Record<LanguageCode, string>>;

/** The known phrases, each in every language that translation servers offer. */
const PHRASES: readonly Phrase[] = [
  {
    'zh-Hans': '你好',
    'zh-Hant': '哈囉',
    en: 'Hello',
    ja: 'こんにちは',
    ko: '안녕하세요',
    'es-419': 'Hola',
    fr: 'Bonjour',
    ru: 'Привет',
    ar: 'مرحبا',
    de: 'Hallo',
    'pt-BR': 'Olá',
    tr: 'Merhaba',
    id: 'Halo',
    it: 'Ciao',
    vi: 'Xin chào',
    th: 'สวัสดี',
    hi: 'नमस्ते',
    ms: 'Helo',
  },
  {
    'zh-Hans': '早上好',
    'zh-Hant': '早安',
    en: 'Good morning',
    ja: 'おはようございます',
    ko: '좋은 아침이에요',
    'es-419': 'Buenos días',
    fr: 'Bonne matinée',
    ru: 'Доброе утро',
    ar: 'صباح الخير',
    de: 'Guten Morgen',
    'pt-BR': 'Bom dia',
    tr: 'Günaydın',
    id: 'Selamat pagi',
    it: 'Buongiorno',
    vi: 'Chào buổi sáng',
    th: 'อรุณสวัสดิ์',
    hi: 'सुप्रभात',
    ms: 'Selamat pagi',
  },
  {
    'zh-Hans': '我们在哪里见面？',
    'zh-Hant': '我們在哪裡見面？',
    en: 'Where do we meet?',
    ja: 'どこで会いましょうか？',
    ko: '우리 어디서 만날까요?',
    'es-419': '¿Dónde nos vemos?',
    fr: 'Où est-ce qu’on se retrouve ?',
    ru: 'Где мы встретимся?',
    ar: 'أين نلتقي؟',
    de: 'Wo treffen wir uns?',
    'pt-BR': 'Onde a gente se encontra?',
    tr: 'Nerede buluşuyoruz?',
    id: 'Kita bertemu di mana?',
    it: 'Dove ci vediamo?',
    vi: 'Chúng ta gặp nhau ở đâu?',
    th: 'เราจะเจอกันที่ไหน',
    hi: 'हम कहाँ मिलेंगे?',
    ms: 'Kita jumpa di mana?',
  },
  {
    'zh-Hans': '明天见',
    'zh-Hant': '明天見',
    en: 'See you tomorrow',
    ja: 'また明日',
    ko: '내일 봐요',
    'es-419': 'Nos vemos mañana',
    fr: 'À demain',
    ru: 'До завтра',
    ar: 'أراك غدًا',
    de: 'Bis morgen',
    'pt-BR': 'Até amanhã',
    tr: 'Yarın görüşürüz',
    id: 'Sampai jumpa besok',
    it: 'A domani',
    vi: 'Hẹn gặp lại ngày mai',
    th: 'เจอกันพรุ่งนี้',
    hi: 'कल मिलते हैं',
    ms: 'Jumpa esok',
  },
  {
    'zh-Hans': '非常感谢',
    'zh-Hant': '非常感謝',
    en: 'Thank you very much',
    ja: 'どうもありがとうございます',
    ko: '정말 감사합니다',
    'es-419': 'Muchas gracias',
    fr: 'Merci beaucoup',
    ru: 'Большое спасибо',
    ar: 'شكرًا جزيلًا',
    de: 'Vielen Dank',
    'pt-BR': 'Muito obrigado',
    tr: 'Çok teşekkür ederim',
    id: 'Terima kasih banyak',
    it: 'Grazie mille',
    vi: 'Cảm ơn rất nhiều',
    th: 'ขอบคุณมาก',
    hi: 'बहुत धन्यवाद',
    ms: 'Terima kasih banyak-banyak',
  },
];

/** Keeps only the letters, in lower case, so that nothing else matters for finding a phrase. */
const plain = (text: string): string => text.toLowerCase().replace(/[^\p{L}\p{M}]/gu, '');

/**
 * Translates a known phrase. Any other text is returned as it is, after the codes of both
 * languages.
 */
export function translate(text: string, from: LanguageCode, to: LanguageCode): string {
  const phrase = PHRASES.find((each) => plain(each[from] ?? '') === plain(text));
  return phrase?.[to] ?? `[${from} → ${to}] ${text}`;
}
