import { b, h, type LegalTexts, li, p } from './blocks';

/**
 * In most languages the app shows this English text. Only its titles are translated. They are in
 * Chinese here, because the catalogs find translations by the Chinese text.
 */
const texts: LegalTexts = {
  terms: {
    title: '用户协议',
    blocks: [
      p(
        'These terms are an agreement between you and [full company name] ("we"). They say what each of us may expect when you use Kelbo. By creating an identity or signing in, you confirm that you have read and accept them.',
      ),

      h('1. The service'),
      p(
        'Kelbo is a messenger with end-to-end encrypted chats, groups, voice and video calls, group meetings and file transfer, and with message translation. It runs on phones and in the browser.',
      ),
      p(
        b('Kelbo is no wallet, no exchange and no financial service.'),
        ' Some features rely on outside services, such as sign-in and notifications by Apple or Google, wallet apps and blockchain networks. Their providers are responsible for them, and their own terms apply.',
      ),

      h('2. Who may use it'),
      p(
        'You must be ',
        b('at least 18 years old'),
        ' and able to enter into this agreement. Please do not use Kelbo where the law does not allow such services.',
      ),

      h('3. Your identity'),
      li('You create your identity (DID) with a wallet, an Apple account or a Google account.'),
      li('Each wallet address or account can have one active identity at a time.'),
      li(
        b('Your private key is kept unencrypted on your devices only.'),
        ' So that you can restore your identity on a new device, the app also keeps an encrypted backup. We cannot recover your wallet, your account or your two-step password for you.',
      ),
      li('You may not rent out, lend or sell your identity, or use that of somebody else.'),
      li(
        'You can deactivate your identity in the app at any time. This cannot be undone, and you have to wait 24 hours before you can create another one with the same wallet or account.',
      ),

      h('4. Registration fee and blockchain transactions'),
      li(
        'An identity created with a wallet costs 0.1 USDT. With an Apple or Google account it is free at present.',
      ),
      li(
        'You also pay the fees of the blockchain network. They do not come to us, and we cannot refund them.',
      ),
      li(b('Once the identity exists, the registration fee is not refunded.')),
      li(
        'If you have paid and the identity could not be created, you can try again with the same payment. If that does not help, we refund the fee.',
      ),

      h('5. Rules of use'),
      p('When you use Kelbo, you may not:'),
      li(
        'publish or send anything illegal, above all child sexual abuse material, terrorist content or calls for violence;',
      ),
      li('harass, threaten or defame others, or expose their private lives;'),
      li('commit fraud, phishing, money laundering or illegal fundraising;'),
      li('pretend to be another person or organisation;'),
      li('send spam, or create identities in bulk with automated tools;'),
      li('spread viruses or other malicious software;'),
      li('infringe copyrights, trade marks or other rights;'),
      li('attack or disturb the service, or get around its security.'),

      h('6. Content and reports'),
      p(
        'What you send belongs to you, and you are responsible for it. Messages and calls are end-to-end encrypted: we cannot see them, and so cannot review them beforehand.',
      ),
      p(
        'If somebody breaks these rules, you can block them or leave the group. You can also report them through the contact details on the page where the app is published, with the evidence that you have kept. If the report proves true, we can restrict or end the service for that identity.',
      ),

      h('7. Intellectual property and open source'),
      p(
        'The name, logo and design of Kelbo belong to us or to their owners. The app contains open-source software under its own licences; see the entry on open-source licences on the About page.',
      ),

      h('8. Changes and interruptions'),
      p(
        'We update the app, and may add, change or end features. Maintenance, network faults or problems of outside services can interrupt the service.',
      ),
      p(
        'While somebody is offline, encrypted messages wait on the nodes for ',
        b('at most 14 days'),
        '. Whatever has not been fetched by then is deleted and cannot be restored. Keep your own copies of what matters to you.',
      ),

      h('9. Disclaimers and limits of liability'),
      p(
        'The service is provided as it is. As far as the law allows, we are not liable for losses caused by:',
      ),
      li('devices, wallets, accounts or passwords that you lose or give to others;'),
      li('failures of blockchain networks, wallet apps or other outside services;'),
      li('what other users do or send.'),
      p(
        b(
          'Our total liability under this agreement is limited to what you paid us in the 12 months before the loss.',
        ),
        ' This does not apply to liability that the law does not let us limit or exclude.',
      ),

      h('10. Changes to this agreement, and its end'),
      p(
        'New versions of these terms come with updates of the app. If something important changes, we tell you before it takes effect. If you do not agree, you can stop using Kelbo and deactivate your identity, which ends this agreement. We can end the service for you if you seriously break these terms.',
      ),

      h('11. Governing law and disputes'),
      p(
        'This agreement is governed by [governing law]. We first try to settle disputes by talking. If that fails, they are decided by [competent court or arbitration body].',
      ),

      h('12. Other provisions'),
      p(
        'If one provision is invalid, the others still apply. If the language versions differ, the Simplified Chinese version prevails.',
      ),
    ],
  },

  privacy: {
    title: '隐私政策',
    blocks: [
      p(
        'Kelbo is provided by [full company name] ("we"). This policy says what information the app processes, what for, and what you can decide.',
      ),

      h('1. What we process'),
      li(
        b('Identity:'),
        ' your DID, public keys, name, username and picture, and the wallet address or the Apple or Google account identifier (which may include your email address) with which you created it. Other users can see your name, username and picture.',
      ),
      li(
        b('Relationships:'),
        ' your contacts, blocked users, privacy settings and groups, so that all your devices have them. The names that you give to your contacts are encrypted.',
      ),
      li(
        b('Messages and files:'),
        ' they are encrypted on your device before they are sent. Servers keep and pass on what they cannot read.',
      ),
      li(
        b('Communication metadata:'),
        ' what it takes to deliver a message, such as the identifiers of sender, recipient and devices, the time, the size and network addresses, and when you were last online. Members of private groups appear under anonymous identifiers.',
      ),
      li(
        b('Calls:'),
        ' who took part, when the call began and ended, and how good the connection was. Sound and picture are end-to-end encrypted, and we record neither.',
      ),
      li(
        b('Devices and logs:'),
        ' device name, system, app version, notification token and diagnostic logs. Logs help us find faults; they contain no messages and no keys.',
      ),
      li(
        b('Blockchain:'),
        ' if you create your identity with a wallet, the address, network and transaction hash of the payment.',
      ),
      li(
        b('Permissions:'),
        ' the app asks for the camera, microphone, photos, notifications and biometrics only when you use a feature that needs them. Your system checks fingerprints and faces; the app only learns the result.',
      ),
      p(
        b(
          "We do not read your phone's address book or your location, and we use no advertising identifiers and no analytics or advertising tools of others.",
        ),
      ),

      h('2. What we use it for'),
      li('to create, verify and restore your identity;'),
      li('to deliver messages, connect calls and notify you;'),
      li('to keep contacts and settings the same on all your devices;'),
      li('to apply the privacy rules that you choose, and to prevent abuse and attacks;'),
      li('to find faults and improve the app.'),
      p(b('We do not sell your personal data.')),

      h('3. Messages and encryption'),
      p(
        'Chats, groups, calls and meetings are end-to-end encrypted. Only the devices of those who take part can decrypt them.',
      ),
      li(
        'Keys are made on your device. Your private key never leaves it unencrypted, and the backup that restores your identity is encrypted.',
      ),
      li(
        'While the recipient is offline, encrypted messages wait on the nodes for ',
        b('at most 14 days'),
        '.',
      ),
      li(
        'Pictures, voice messages and files are encrypted before they are uploaded. The keys to them travel only inside encrypted messages.',
      ),
      li(
        "When you send a web address, your device opens the page to make a preview. The recipient's device does not contact the site for it.",
      ),

      h('4. Blockchain and public information'),
      p(
        'Paying the registration fee with a wallet leaves a public transaction on the blockchain that you choose. Anyone can see it, and we cannot change or delete it.',
      ),
      p(
        'Whoever knows your wallet address may conclude that you use Kelbo. If you do not want that, create your identity with an Apple or Google account.',
      ),

      h('5. Translation and outside services'),
      p(
        'The app translates only when you ask for it or have switched on automatic translation, and uses only the text of the message. You choose how:',
      ),
      li(
        b('Offline translation:'),
        ' the text is translated on your device and does not leave it. Not all devices and versions offer this.',
      ),
      li(
        b('Kelbo translation:'),
        ' the text goes to our translation server, with the identifier and signature that prove the request. The server can then read this text.',
      ),
      li(
        b('Third-party translation:'),
        ' our server passes the text on to an outside provider, who handles it under its own policy.',
      ),
      li(
        b('Sign-in and wallets:'),
        ' when you sign in with Apple, Google or a wallet, that provider learns of it.',
      ),
      li(
        b('Notifications:'),
        ' they are delivered by Apple or Google, who learn their kind and time, and the names of sender and group, but not what a message says.',
      ),

      h('6. Sharing and disclosure'),
      p('Apart from what this policy describes, we pass information on only:'),
      li('when you ask for it or agree;'),
      li('to providers who run servers for us, as far as their work requires;'),
      li(
        'when the law or a competent authority requires it. We can only give what we have, and that includes no readable messages;',
      ),
      li(
        'when the business is transferred. The new owner has to keep to this policy, and we tell you beforehand.',
      ),

      h('7. How long we keep it'),
      li(
        b('Offline messages:'),
        ' at most 14 days. Encrypted files are kept until recipients no longer need to download them.',
      ),
      li(
        b('Account information:'),
        ' until you change or delete it or deactivate your identity. Then the encrypted backup is deleted, your username becomes free, and only a record remains that the identity is no longer valid.',
      ),
      li(
        b('Diagnostic logs:'),
        ' those on your device drop old entries by themselves. Uploaded ones are deleted once the fault is found.',
      ),
      li(
        b('Data on your device:'),
        ' until you delete the chat, remove the identity or uninstall the app. In the browser, clearing the site data deletes it too.',
      ),
      li(b('Blockchain records:'), ' public for ever; they cannot be deleted.'),

      h('8. Your rights'),
      p('Most of this you can do yourself in the app:'),
      li('see and change your profile, contacts and privacy settings;'),
      li('delete chats, remove devices and deactivate your identity;'),
      li(
        'withdraw permissions in the system settings, and switch off automatic translation at any time.',
      ),
      p(
        'For anything else, such as a copy of the information that we hold, use the contact details on the page where the app is published. We usually answer ',
        b('within 30 days'),
        '.',
      ),

      h('9. Security'),
      p(
        'Beyond end-to-end encryption, you can protect the backup of your identity with two-step verification, and the chats on your device with the app lock. No system is perfectly safe. If a security incident affects you, we tell you as the law requires.',
      ),

      h('10. Transfers across borders'),
      p(
        'Nodes and servers may stand outside your country or region, so information may cross borders. We protect it as the applicable law requires.',
      ),

      h('11. Minors'),
      p(
        'Kelbo is not meant for people under 18. If we learn that a minor has created an identity, we end the service for it and delete the information that we hold.',
      ),

      h('12. Updates of this policy'),
      p(
        'New versions of this policy come with updates of the app. If something important changes, we tell you before it takes effect. You can read the current version on the About page at any time.',
      ),
    ],
  },
};

export default texts;
