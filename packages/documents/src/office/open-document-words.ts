/** What a reader sees of a text in OpenDocument stands in these elements: in paragraphs, and in what is filled in there. */
const holders = new Set(
  `p h span a ruby-base
  sequence sequence-ref bookmark-ref reference-ref note-ref placeholder text-input
  date time creation-date creation-time modification-date modification-time print-date print-time editing-duration
  author-name author-initials initial-creator creator printed-by editing-cycles
  page-number page-count page-continuation paragraph-count word-count character-count table-count image-count object-count
  chapter file-name template-name sheet-name subject keywords description
  variable-get variable-set variable-input user-field-get user-field-input user-defined expression table-formula
  conditional-text database-display database-name database-row-number dde-connection measure meta-field
  sender-firstname sender-lastname sender-initials sender-title sender-position sender-email sender-phone-private
  sender-phone-work sender-fax sender-company sender-street sender-city sender-postal-code sender-country
  sender-state-or-province`.split(/\s+/),
);

export const holdsWords = (element: string): boolean => holders.has(element);
