/*
 * Tells from the words of a name whether it suggests private data, free text or another kind of
 * naming word. Names arrive already split as NameWords, and the lists are tried on them in three
 * ways: contain() for telling words, include() for short ones, and endIn() for those that count
 * only as the last. findPrivateName() goes through an ordered table and returns the first match,
 * while the other functions give a plain yes or no.
 */
#include "snapshot/copy/privacy/PrivateNames.h"

#include "snapshot/copy/privacy/NameWords.h"

namespace {

using Category = SensitiveDataCategory;
using Rule = SnapshotSanitizationRule;

// One kind of private data with the words that give it away. They are written in lower case and
// without accents, as NameWords makes them: "contraseña" arrives as "contrasena". Cut-off words
// such as "allerg" belong in `parts`, because only contain() finds them inside "allergies".
struct Signs {
    SensitiveFinding finding;
    /// Found anywhere in a name.
    QStringView parts;
    // Found as whole words, or after an owner with at most a number word behind: "pin" is not
    // found in "shipping", though its letters are there.
    QStringView words;
    /// A name that ends so is meant whatever the column holds.
    QStringView endings;
};

/// The first that fits counts. The last words of a list are those of other languages.
constexpr Signs allSigns[] {
    { { Category::credential, Rule::redact,
        "Column name looks like a credential or secret and should not be copied verbatim." },
      u"accesscode accesskey accesskeyid activationcode activationkey apikey appkey authcode authkey authorizationcode "
      u"backupcode certificatekey ciphertext clientkey confirmationcode connectionstring consumerkey cookie credential "
      u"databaseurl developerkey encryptionkey hmac invitationcode invitecode keyauth licensekey magiclink masterkey "
      u"merchantkey passcode passphrase passwd password privatekey recoverycode resetcode salt secret securekey "
      u"securityanswer securitycode securitystamp serverkey sessid sessionid sessionkey sharedkey signingkey sshkey "
      u"token totp transactionkey twofactor verificationcode webhookurl adgangskode contrasena haslo heslo kennwort "
      u"losenord lozinka motdepasse parola passord passwort salasana senha wachtwoord",
      u"authorization bearer cvc cvv dsn jwt mfaseed otp otpseed pass pin pw pwd totp mdp",
      u"apikey cvc cvv otp passcode password passwordhash pin privatekey secret securityanswer securitycode token" },
    { { Category::email, Rule::fakeEmail, "Column name looks like an email address." },
      u"email emailid mailaddress replyto sentfrom sentto correo courriel epost postaelettronica",
      u"bcc cc eml mail",
      u"email emailaddress" },
    { { Category::ipAddress, Rule::fakeIPAddress, "Column name looks like an IP address." },
      u"forwardedfor remoteaddr",
      u"ip ipaddr ipaddress ipv",
      u"ip ipaddress" },
    { { Category::phone, Rule::fakePhone, "Column name looks like a telephone number." },
      u"contactno contactnumber homeno landline mobile msisdn officeno phone whatsapp cellulare celular mobilnummer "
      u"telefon telefoon",
      u"cell fax gsm mob tel handy mobil movil portable tlf",
      u"contactno contactnumber fax mobile mobileno mobilenumber mobno phno phone phoneno phonenumber tel telno "
      u"whatsapp celular handy movil telefon telefone telefono" },
    { { Category::birthDate, Rule::shiftDate, "Column name looks like a date of birth." },
      u"birthdate birthday dateofbirth fodelsedatum fodselsdato geboorte geburt nacimiento naissance nascimento "
      u"nascita urodzenia",
      u"dob",
      u"birth birthdate birthday birthdt birthmonth birthtime birthyear born bornon dateofbirth dob dobdt dtnasc "
      u"fodelsedatum fodselsdato geboortedatum geburtsdatum geburtstag nacimiento naissance nascimento nascita "
      u"urodzenia" },
    { { Category::identity, Rule::redact, "Column name looks like the number of a person, an account or a card." },
      u"accountholder accountno accountnumber acctno acctnum achrouting advertisingid bankaccount card ccnumber "
      u"ccowner citizenid deviceid driverlicense driverslicense drivinglicense identificationid identificationnumber "
      u"identitynumber insuranceid insuranceno insurancenumber insuredid lastdigits lastfour licenseno licensenumber "
      u"licenseplate macaddr medicalrecord nationalid nationalinsurance numberplate passport passportid personalid "
      u"routingnumber socialinsurance socialsecurity sortcode taxid taxnumber taxpayer taxpayerid taxvat vatid "
      u"vatnumber ausweis bankleitzahl cartao cedula codicefiscale cuentabancaria fodselsnummer kontoinhaber kontonr "
      u"kontonummer numerkonta numerocarte numerocompte partitaiva pasaporte passeport personalnummer personnummer "
      u"rekeningnummer securitesociale sozialversicherung steuerid steuernummer tarjeta versicherungsnummer",
      u"aadhaar abn acn bic bsn cpf curp dni ein gstin iban iccid idnumber imei imsi mrn nhsnumber nie nif nin "
      u"ninumber pan pesel rfc sin sinid siret ss ssn ssnid swift tin vat vin visa blz cnpj nip nir rg rib rut",
      u"aadhaar accountno accountnumber acctno bankaccount bsn cardlast cardno cardnumber ccnum cpf creditcard dni "
      u"iban identitynumber imei insurancenumber licenseno licensenumber mac macaddress nationalid nationalidnumber "
      u"nin pan passport passportno passportnumber routingno routingnum routingnumber socialsecurity "
      u"socialsecuritynumber ssn ssnlast ssnnum taxnumber vatnumber cedula kontonummer personnummer rekeningnummer "
      u"rut" },
    { { Category::personName, Rule::fakeName, "Column name looks like a person's name." },
      u"changedby completename createdby deletedby displayname familyname firstname forename fullname givenname "
      u"lastname legalname loginid loginname maidenname middlename modifiedby nickname preferredname realname "
      u"screenname surname updatedby username achternaam apellido benutzername cognome efternamn etternavn fornamn "
      u"fornavn gebruikersnaam nachname nazwisko nombrecompleto nomcomplet nomdefamille nomecompleto nomfamille prenom "
      u"sobrenome titulaire tussenvoegsel voornaam vorname",
      u"actor author fn fname ln lname login mname nick owner sender imie usuario",
      {} },
    { { Category::postalAddress, Rule::redact, "Column name looks like a postal address." },
      u"address addrline apartment housenumber lineone linetwo linethree postalcode postcode street suburb village "
      u"zipcode adres anschrift bairro ciudad codepostal codigopostal direccion domicilio endereco hausnummer "
      u"huisnummer indirizzo kodpocztowy logradouro miasto postleitzahl postnummer poststed straat strasse ulica "
      u"wohnort woonplaats",
      u"addr adr city cty pcd town zip calle cap cep cidade citta gata ort plz rue ville",
      u"postalcode postcode zip zipcode cep codepostal codigopostal plz postleitzahl" },
    { { Category::unknown, Rule::preserve, "Column name suggests personal or secret data." },
      u"account affiliation allerg appleuserid avatar backup biometric birth bloodgroup bloodtype citizenship "
      u"compensation contactperson coordinates diagnos disabilit emergencycontact encrypted ethn facebook facebookid "
      u"fingerprint gender geolocation googleid googlesub gps handicap hash hourlyrate immuniz income instagram "
      u"labresult latitude linkedin longitude marital maritalstatus medical medication nationalit nextofkin oauthuid "
      u"openid payrate photo physician picture prescription profilepic ratelimit recipient religio resume salary "
      u"sexualorientation signature sociallink skype symptom telegram telegramid testresult twitter twitterid unionid "
      u"useragent vaccin whodunnit workpermit ansprechpartner empfaenger empfanger familienstand geschlecht geslacht "
      u"groupesanguin hausarzt krankenkasse medecin salaire salario stipendio sueldo unterschrift",
      u"attn auth contact diag diagcode doctor endpoint fbid geo hiv hivstatus icd identifier insta lat lng lon "
      u"pdh plate race sal sex tracking uid webhook wage clave gehalt genero lonn sesso sexe sexo",
      u"age basepay compensation creditscore gender hourlyrate income lat latitude lng lon long longitude networth "
      u"payrate sal salary sex wage gehalt lonn salaire salario stipendio sueldo" },
};

// `endings` are tried first and hold for every kind of content, so "zip_code" fits even where the
// content is `single`, while "street" then does not. Only after that does the content, or an
// aspect in the name, narrow where `parts` and `words` may stand.
bool fit(const Signs &signs, const NameWords &name, ColumnContent content, bool onlyAtEnd)
{
    if (name.endIn(signs.endings))
        return true;
    if (content == ColumnContent::single)
        return false;
    // "email_verified" is thus no address, but "email_id" is one, because `parts` lists "emailid".
    // A compound that ends in an aspect has to be listed whole to be found here.
    if (onlyAtEnd)
        return name.endIn(signs.parts) || name.endIn(signs.words);
    // "name" by itself is in none of the lists, so persons get a test of their own: "patient_name"
    // fits through its owner, and "product_name" does not.
    return name.contain(signs.parts) || name.include(signs.words)
        || (signs.finding.category == Category::personName && name.namePerson());
}

}

// Null if nothing fits. Otherwise the pointer leads into the constant table, so it stays valid and
// the caller must not delete it.
const SensitiveFinding *findPrivateName(const NameWords &name, ColumnContent content)
{
    // With an aspect at the end, the name is about that aspect: "phone_count" holds a count and no
    // telephone number. Nested content is held to the same stricter test.
    const bool onlyAtEnd = content == ColumnContent::nested || name.endInAspect();
    // The order of the table decides where several entries fit. "ip_address" also contains
    // "address", but the IP entry stands before the postal one and gives `fakeIPAddress` instead
    // of `redact`. A new entry has to go above the broader ones that it overlaps.
    const auto found
        = std::ranges::find_if(allSigns, [&](const Signs &signs) { return fit(signs, name, content, onlyAtEnd); });
    return found == std::end(allSigns) ? nullptr : &found->finding;
}

// Telling words count anywhere, even cut off, so that "biograph" finds "biography". The long last
// list counts only at the end: "error_message" is free text, and "message_sender" is not.
bool isNameOfFreeText(const NameWords &name)
{
    // An aspect rules the name out before any list is tried, or "comment_count" would pass for a
    // comment. In the last list, words of up to three letters must stand alone or follow an owner:
    // "to" fits "sent_to" but not "photo".
    return !name.endInAspect()
        && (name.contain(u"biograph comment complaint customfield feedback instruction noncoded remark bemerkung "
                         u"kommentar observac observation opmerking cvtext")
            || name.include(u"answer bio csv custom cv note reason nota notiz")
            || name.endIn(
                u"about aboutme after arg argument attachment attribute before blob body bytes caption change config "
                u"content cooked csvline cv data description detail diff document dump error exception excerpt extra "
                u"file filename filepath from handler header history html info json letter log markdown memo message "
                u"meta metadata msg new note object old output param parameter payload properties query querystring "
                u"question raw reason referer referrer reply request response result review row snapshot sql "
                u"stacktrace statement subject summary text title to transcript upload uri url v val value xml"));
}

// Takes the name of a table, not of a column. Besides free text, a last word such as "team" or
// "supplier" counts: "suppliers" fits, while "supplier_products" ends in something else and does
// not.
bool namesAreFreeText(const NameWords &tableName)
{
    return isNameOfFreeText(tableName)
        || tableName.endIn(u"account business company family folder household organisation organization supplier team "
                           u"vendor workspace");
}

// Accepts words that findPrivateName() passes over, such as "name", "link" and "number", so a hit
// does not by itself mean private data.
bool isNameBesidePerson(const NameWords &name)
{
    // "nombre" and "nome" may stand in front, as is usual in Spanish, Portuguese and Italian:
    // endIn() would miss "nombre_cliente". In the list below, the short "no" fits "invoice_no" but
    // not "casino".
    return name.include(u"nombre nome")
        || name.endIn(
            u"alias blog company employer first handle homepage initial last link location middle name nm no nr "
            u"num number organisation organization permalink slug website empresa firma imie naam namn navn "
            u"nom numero nummer");
}
